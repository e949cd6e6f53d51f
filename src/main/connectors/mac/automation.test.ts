/*
 * Runs `runJxa` against a small Node program that takes the place of osascript, so that no Mac app
 * is needed. The program is written to a temporary folder, evaluates the script from its standard
 * input and reports errors in osascript's form. The tests follow the arguments on their way in,
 * the printed JSON on its way out, and each kind of failure to its `AutomationError`.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { runJxa } from './automation.ts'

/**
 * Finds its script where osascript does, and prints what the script's `run` returns: what a script logs goes to the
 * error output. It takes a script's text for one in the Mac's old encoding.
 */
const STAND_IN = `#!${process.execPath}
const [language, name, ...more] = process.argv.slice(2)
if (language !== '-l' || name !== 'JavaScript' || more.length > 0) process.exit(2)
const log = console.error
console.log = log
try {
  const printed = eval(require('fs').readFileSync(0, 'latin1') + ';run')([])
  if (printed !== undefined) process.stdout.write(printed + '\\n')
} catch (error) {
  log('0:0: execution error: Error: ' + error + ' (-2700)')
  process.exitCode = 1
}`

const folder = mkdtempSync(join(tmpdir(), 'orvo-osascript-'))
const program = join(folder, 'osascript')
writeFileSync(program, STAND_IN, { mode: 0o755 })
afterAll(() => rmSync(folder, { recursive: true }))

const failing = (message: string) => `function main() { throw new Error(${JSON.stringify(message)}) }`

test('the script gets its arguments as data, which no list of processes shows, and nothing of our environment', async () => {
  const args = ['-eprocess.exit(1)', '--', '', 'a "b" $(c) `d`; \\\n\u2028', 'Grüße 👋', 'a\0b']
  const script =
    'function main(args) { return JSON.stringify({ args, listed: process.argv.slice(2), env: process.env }) }'
  const printed = await runJxa({ script, args }, program)
  expect(printed).toMatchObject({ args, listed: ['-l', 'JavaScript'], env: { PATH: '/usr/bin:/bin' } })
  expect(printed).not.toHaveProperty('env.HOME')
})

test('a script that prints nothing has no value, which is not null', async () => {
  expect(await runJxa({ script: 'function main() {}' }, program)).toBeUndefined()
  expect(await runJxa({ script: "function main() { return 'null' }" }, program)).toBeNull()
})

// The first two rows pin the order of the checks: -1743 wins over -1728, and -1728 over "Can't get
// application". The 5,000,000 characters exceed the output limit of 4,194,304 bytes, which counts
// as a failure and not as a timeout.
test.each([
  [failing('Not found (-1728), refused (-1743)'), 'denied', 'Orvo is not allowed to control this app.'],
  [failing("Can't get application (-1728)"), 'failed', 'That mailbox, calendar, or item does not exist.'],
  [failing('AppleEvent timed out. (-1712)'), 'timeout', 'The Mac app did not respond in time.'],
  [failing('Not running (-600)'), 'missing-app', 'That app is not available on this Mac.'],
  ['process.exit(1)', 'failed', 'The Mac app could not complete that request.'],
  ["function main() { return '0'.repeat(5e6) }", 'failed', 'The Mac app could not complete that request.'],
  ["function main() { return '{' }", 'failed', 'The Mac app returned something unreadable.'],
])('%s is reported as %s', async (script, kind, sentence) => {
  await expect(runJxa({ script }, program)).rejects.toMatchObject({
    kind,
    message: expect.stringContaining(sentence),
  })
})

test('a script that hangs is killed, and a program that reads none of its input fails like any run', async () => {
  await expect(runJxa({ script: 'for (;;);', timeoutMs: 50 }, program)).rejects.toMatchObject({
    kind: 'timeout',
  })
  // More than a pipe holds, so the write is still under way when the program exits. The broken
  // pipe must not surface as an error of its own.
  const args = ['x'.repeat(1e6)]
  await expect(runJxa({ script: '', args }, '/usr/bin/false')).rejects.toMatchObject({ kind: 'failed' })
  await expect(runJxa({ script: '', args }, '/not/there')).rejects.toMatchObject({ kind: 'failed' })
})
