/*
 * Runs sealing over real key files in a temporary folder, and over the keychain with a shell
 * script in place of the system's program. Every test starts with a new folder that holds no key.
 * Several sealing objects on one path act as separate processes would, since they share nothing
 * but the file.
 */
import {
  chmodSync,
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { keyFile } from './key-file.ts'
import { keyStore } from './key-store.ts'
import { keychain } from './keychain.ts'
import { sealing } from './sealing.ts'

let folder: string
let path: string

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-secrets-'))
  path = join(folder, 'orvo/secret.key')
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

test('what was sealed opens again, also in another process, and under one key however many begin', async () => {
  const stores = Array.from({ length: 8 }, () => sealing(keyFile(path)))
  // A key that does not exist yet still counts as available, and asking must not create even its
  // folder.
  expect(await stores[0]?.available()).toBe(true)
  expect(existsSync(dirname(path))).toBe(false)

  const texts = stores.map((_, index) => `kéy 🔑 ${index}`)
  // Several of the eight may find no key and generate their own. The first link wins and each
  // reads the file back before sealing, so all end up with the same key.
  const sealed = await Promise.all(stores.map((store, index) => store.encrypt(texts[index] ?? '')))
  expect(await Promise.all(sealed.map(bytes => sealing(keyFile(path)).decrypt(bytes)))).toEqual(texts)

  expect(statSync(path).mode & 0o777).toBe(0o600)
  // Also shows that the temporary files of those who lost are gone.
  expect(readdirSync(dirname(path))).toEqual(['secret.key'])
})

test('bytes that were changed, cut or sealed elsewhere do not open', async () => {
  const store = sealing(keyFile(path))
  const sealed = Buffer.from(await store.encrypt('secret'))
  const elsewhere = await sealing(keyFile(join(folder, 'other.key'))).encrypt('secret')
  // One flipped bit in each part: byte 0 is the version, 1 starts the nonce, 13 (1 + 12) the tag,
  // and 29 (1 + 12 + 16) the ciphertext.
  const changed = [0, 1, 13, 29].map(index => {
    const copy = Buffer.from(sealed)
    copy[index] = (copy[index] ?? 0) ^ 1
    return copy
  })
  // Without its last byte the text fails the check of the tag. Pieces of 20 and 0 bytes are
  // shorter than the 29 of the header and are refused before any decryption.
  for (const bytes of [
    ...changed,
    sealed.subarray(0, -1),
    sealed.subarray(0, 20),
    Buffer.alloc(0),
    elsewhere,
  ])
    await expect(store.decrypt(bytes)).rejects.toMatchObject({ code: 'BAD_INPUT' })
})

test('opening makes no key, and a key that is damaged or open to others is never used nor replaced', async () => {
  const store = sealing(keyFile(path))
  const sealed = await store.encrypt('secret')
  const key = readFileSync(path)

  rmSync(path)
  await expect(store.decrypt(sealed)).rejects.toMatchObject({ code: 'FAILED' })
  expect(existsSync(path)).toBe(false)

  // The first has 31 bytes and fails the length check; the second is the right key, but its group
  // may read it.
  for (const [content, mode] of [
    [key.subarray(1), 0o600],
    [key, 0o640],
  ] as const) {
    writeFileSync(path, content)
    // Set separately, because a mode given while writing is narrowed by the umask and ignored for
    // an existing file.
    chmodSync(path, mode)
    expect(await store.available()).toBe(false)
    await expect(store.encrypt('secret')).rejects.toThrow()
    await expect(store.decrypt(sealed)).rejects.toThrow()
    expect(readFileSync(path)).toEqual(content)
  }
})

test('the keychain gets the key on standard input only', async () => {
  // Stands in for the Mac's own program, which keeps items and answers 44 for one it does not have.
  const program = join(folder, 'security')
  // With -i it takes the command from standard input and keeps what follows `-w ` as the item. Any
  // other call prints the item or exits with 44.
  writeFileSync(
    program,
    `#!/bin/sh
cd ${folder}
echo "$*" >> arguments
if [ "$1" = -i ]; then sed 's/.* -w //' > item; elif [ -f item ]; then cat item; else exit 44; fi
`,
    { mode: 0o755 },
  )
  const store = sealing(keychain(program))
  expect(await store.available()).toBe(true)
  expect(await store.decrypt(await store.encrypt('secret'))).toBe('secret')
  expect(readFileSync(join(folder, 'arguments'), 'utf8')).not.toContain(
    readFileSync(join(folder, 'item'), 'utf8').trim(),
  )
})

test('on a Mac a hidden build from source leaves the keychain alone', async () => {
  // Elsewhere the file would be chosen anyway, so the platform has to claim to be a Mac for the
  // window mode to decide.
  const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin')
  onTestFinished(() => platform.mockRestore())
  await sealing(keyStore(path, false, { ORVO_E2E_WINDOW_MODE: 'hidden' })).encrypt('secret')
  expect(existsSync(path)).toBe(true)
})
