/*
 * Checks what reaches the system's opener by placing shell scripts under the same names in a
 * temporary folder that comes first in PATH. They append their arguments to the file `calls`,
 * which the tests compare with what should have been passed. The system is given as an option, so
 * the Mac's and the Linux branch both run on either.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { systemOpener } from './system-opener.ts'

let folder: string
let calls: string

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-outside-'))
  calls = join(folder, 'calls')
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
  // If this reached the opener, the script would write it as one more line and the exact
  // comparisons would fail.
  vi.stubEnv('ANTHROPIC_API_KEY', 'a-secret')
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true, force: true })
})

/** Stands in for the system's opener: writes down its arguments, one a line, and its key if it has one. */
function opener(name: string, exit = 0) {
  // The key is left unquoted on purpose: when it is not set, it vanishes instead of adding an
  // empty line.
  const code = `#!/bin/sh\nprintf '%s\\n' "$@" $ANTHROPIC_API_KEY >> ${calls}\nexit ${exit}\n`
  writeFileSync(join(folder, name), code, { mode: 0o755 })
}

/**
 * The file does not exist until an opener has run, so an empty text means that none did.
 */
const seen = () => (existsSync(calls) ? readFileSync(calls, 'utf8') : '')

test('a web address and a file reach the opener as one argument, without our keys', async () => {
  opener('xdg-open')
  const out = systemOpener({ os: 'linux' })
  // Parsing the address turns the space into %20 but leaves `$(id)` and `;id` as they are; a shell
  // in between would act on them.
  await out.openUrl('https://example.org/a b?q=$(id)&x=;id')
  const file = join(folder, '; id "$HOME".txt')
  writeFileSync(file, '')
  expect(await out.openFile(file)).toBe('')
  expect(seen()).toBe(`https://example.org/a%20b?q=$(id)&x=;id\n${file}\n`)
  out.showInFolder(file)
  // showInFolder returns no promise, so the result has to be polled for. Linux is given the parent
  // folder, not the file.
  await expect.poll(seen).toMatch(new RegExp(`${folder}\n$`))
})

test('nothing else is opened', async () => {
  opener('xdg-open')
  const out = systemOpener({ os: 'linux' })
  for (const url of [
    'file:///etc/passwd',
    '-o',
    '--help',
    'javascript:alert(1)',
    'https://bank.example@evil.example/',
    'xdg-open:x',
    '',
  ])
    await expect(out.openUrl(url), url).rejects.toMatchObject({ code: 'BAD_INPUT' })
  // openFile answers with a reason where openUrl throws. The first three are not absolute paths;
  // the last is, but nothing is there.
  for (const path of ['-o', 'relative.txt', 'https://example.org', join(folder, 'missing')])
    expect(await out.openFile(path), path).not.toBe('')
  await expect(out.openAutomationSettings()).rejects.toMatchObject({ code: 'NOT_HERE' })
  expect(seen()).toBe('')
})

test('a failing or missing opener is told', async () => {
  opener('xdg-open', 3)
  await expect(systemOpener({ os: 'linux' }).openUrl('https://example.org')).rejects.toMatchObject({
    code: 'FAILED',
  })
  expect(await systemOpener({ os: 'linux' }).openFile(folder)).toContain('could open')
  // With no such program in PATH the spawn itself fails, which is a different event from an exit
  // code of 3.
  vi.stubEnv('PATH', join(folder, 'nowhere'))
  expect(await systemOpener({ os: 'linux' }).openFile(folder)).toContain('no "xdg-open"')
})

test.each([
  ['/Applications/Google Chrome.app', '-na\n/Applications/Google Chrome.app\n--args\nhttps://example.org/\n'],
  ['/Applications/Safari.app', 'https://example.org/\n'],
])('on a Mac no address reaches our own engine, where links open in %s', async (browser, args) => {
  opener('open')
  writeFileSync(join(folder, 'osascript'), `#!/bin/sh\necho '${browser}'\n`, { mode: 0o755 })
  // The path is cut after `.app`, which gives `/Applications/Google Chrome.app`. The first case
  // equals that and asks for a new process with -na; Safari differs and gets the address alone.
  const engine = () => '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome'
  await systemOpener({ os: 'darwin', engine }).openUrl('https://example.org')
  expect(seen()).toBe(args)
})

test('a Mac shows the file itself and opens its settings', async () => {
  opener('open')
  systemOpener({ os: 'darwin' }).showInFolder(folder)
  await expect.poll(seen).toBe(`-R\n${folder}\n`)
  await systemOpener({ os: 'darwin' }).openAutomationSettings()
  expect(seen()).toContain('Privacy_Automation')
})
