/*
 * Checks file replacement on a real temporary folder: content, permission bits and leftovers. The
 * promise and synchronous variants go through the same tests by way of a table, and the shared
 * variant has its own. Listing the folder afterwards shows whether a temporary file stayed behind.
 */
import { chmodSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { type ReplaceOptions, replaceFile, replaceFileSync, replaceSharedFile } from './replace-file.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-replace-'))
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

/**
 * The async wrapper turns a synchronous throw into a rejection, so `rejects` works for both.
 */
const ways: [string, (path: string, text: string, options?: ReplaceOptions) => Promise<void>][] = [
  ['replaceFile', replaceFile],
  ['replaceFileSync', async (path, text, options) => replaceFileSync(path, text, options)],
]

describe.each(ways)('%s', (_name, replace) => {
  test('puts the content in place with exactly the requested permissions', async () => {
    const path = join(folder, 'settings.json')
    writeFileSync(path, 'old', { mode: 0o644 })
    await replace(path, 'new')
    expect([readFileSync(path, 'utf8'), statSync(path).mode & 0o777]).toEqual(['new', 0o600])

    // Under this mask a file opened with 0o666 gets 0o600, so the test passes only if the mode is
    // set again after opening. The mask belongs to the whole process and is therefore restored
    // even on failure.
    const mask = process.umask(0o077)
    try {
      await replace(path, 'shared', { mode: 0o666 })
    } finally {
      process.umask(mask)
    }
    expect(statSync(path).mode & 0o777).toBe(0o666)
    expect(readdirSync(folder)).toEqual(['settings.json'])
  })

  test('a failure before the rename leaves the old file and nothing else', async () => {
    const path = join(folder, 'settings.json')
    writeFileSync(path, 'old')
    const refuse = () => {
      throw new Error('moved away')
    }
    await expect(replace(path, 'new', { beforeRename: refuse })).rejects.toThrow('moved away')
    expect([readFileSync(path, 'utf8'), readdirSync(folder)]).toEqual(['old', ['settings.json']])
  })
})

test('a shared file keeps its permissions, and a new one is as readable as any other', async () => {
  const [prices, offer, usual] = ['prices', 'offer', 'usual'].map(name => join(folder, name)) as [
    string,
    string,
    string,
  ]
  writeFileSync(prices, 'old')
  // Set separately because the mask applies at creation: with 0o022, a requested 0o664 would
  // become 0o644.
  chmodSync(prices, 0o664)
  // An ordinary write shows which permissions the current mask gives, whatever it is on this
  // machine.
  writeFileSync(usual, '')
  for (const path of [prices, offer]) await replaceSharedFile(path, 'new')
  const modes = [prices, offer].map(path => statSync(path).mode)
  expect(modes.map(mode => mode & 0o777)).toEqual([0o664, statSync(usual).mode & 0o777])
})
