import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { runJxa } from './automation.ts'

/** Reads its options as osascript does: every "-e" up to the first plain argument or "--" adds to the script. */
const STAND_IN = `#!${process.execPath}
const args = process.argv.slice(2)
let script = ''
while (args[0]?.startsWith('-')) {
  const option = args.shift()
  if (option === '--') break
  const value = option.slice(2) || args.shift()
  if (option.startsWith('-e')) script += value + '\\n'
}
eval(script)`

const folder = mkdtempSync(join(tmpdir(), 'orvo-osascript-'))
const program = join(folder, 'osascript')
writeFileSync(program, STAND_IN, { mode: 0o755 })
afterAll(() => rmSync(folder, { recursive: true }))

const failing = (stderr: string) => `console.error(${JSON.stringify(stderr)}); process.exitCode = 1`

test.each([[['-eprocess.exit(1)', '--']], [['', '-e', 'a "b" $(c); d\n']]])(
  'the script gets %j as data, and nothing of our environment',
  async args => {
    const script = 'console.log(JSON.stringify({ args, env: process.env }))'
    const printed = await runJxa({ script, args }, program)
    expect(printed).toMatchObject({ args, env: { PATH: '/usr/bin:/bin' } })
    expect(printed).not.toHaveProperty('env.HOME')
  },
)

test('a script that prints nothing has no value, which is not null', async () => {
  expect(await runJxa({ script: 'console.log(" ")' }, program)).toBeUndefined()
  expect(await runJxa({ script: 'console.log(null)' }, program)).toBeNull()
})

test.each([
  [failing('Not found (-1728), refused (-1743)'), 'denied', 'Orvo is not allowed to control this app.'],
  [failing("Can't get application (-1728)"), 'failed', 'That mailbox, calendar, or item does not exist.'],
  [failing('AppleEvent timed out. (-1712)'), 'timeout', 'The Mac app did not respond in time.'],
  [failing('Not running (-600)'), 'missing-app', 'That app is not available on this Mac.'],
  ['process.exit(1) // Order 4-600', 'failed', 'The Mac app could not complete that request.'],
  ['console.log("0".repeat(5e6))', 'failed', 'The Mac app could not complete that request.'],
  ['console.log("{")', 'failed', 'The Mac app returned something unreadable.'],
])('%s is reported as %s', async (script, kind, sentence) => {
  await expect(runJxa({ script }, program)).rejects.toMatchObject({
    kind,
    message: expect.stringContaining(sentence),
  })
})

test('a script that hangs is killed, and an argument that no process can take fails like any run', async () => {
  await expect(runJxa({ script: 'for (;;);', timeoutMs: 50 }, program)).rejects.toMatchObject({
    kind: 'timeout',
  })
  await expect(runJxa({ script: '', args: ['a\0b'] }, program)).rejects.toMatchObject({ kind: 'failed' })
})
