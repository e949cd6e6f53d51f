import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { fakePlatform } from '../../../platform/fake.ts'
import { ProviderSecretStore } from './provider-secret-store.ts'
import { VoiceSecretStore } from './voice-secret-store.ts'

const KEY = `sk-ant-${'k'.repeat(24)}`
const OTHER_KEY = `sk-ant-${'o'.repeat(24)}`
const NO_KEYCHAIN = {
  available: async () => false,
  encrypt: () => Promise.reject(new Error('No keychain.')),
  decrypt: () => Promise.reject(new Error('No keychain.')),
}

let folder: string
let file: string
let secrets = fakePlatform().secrets
beforeEach(() => {
  vi.spyOn(process.stdout, 'write').mockReturnValue(true)
  vi.spyOn(process.stderr, 'write').mockReturnValue(true)
  vi.stubEnv('ANTHROPIC_API_KEY', undefined)
  vi.stubEnv('OPENAI_API_KEY', undefined)
  folder = mkdtempSync(join(tmpdir(), 'orvo-keys-'))
  file = join(folder, 'secrets.json')
  secrets = fakePlatform().secrets
})
afterEach(() => {
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true, force: true })
})
const open = (keychain = secrets) => new ProviderSecretStore(folder, keychain)

test('a key lies sealed, works after a restart, and is gone once cleared', async () => {
  expect(await open().setApiKey(` ${KEY}\n`)).toMatchObject({ state: 'ready' })
  expect(readFileSync(file, 'utf8')).not.toContain(KEY)
  expect(statSync(file).mode & 0o777).toBe(0o600)

  const later = open()
  expect(await later.getCredential()).toMatchObject({ apiKey: KEY })
  const validated = await later.markValidated()
  expect(validated).toMatchObject({ state: 'validated', lastValidatedAt: expect.any(Number) })
  expect(await open().status()).toEqual(validated)

  await later.clear()
  await later.clear()
  expect(await later.status()).toEqual({ state: 'absent', envelopeVersion: 1, lastValidatedAt: null })
  expect(readdirSync(folder)).toEqual([])
})

test('a key that the provider refuses is called rejected, until it is taken or replaced', async () => {
  const store = open()
  const after = async (status: number) => {
    await store.noteAnswer(new Response(null, { status }))
    return (await open().status()).state
  }
  await store.setApiKey(KEY)
  const states = []
  for (const status of [500, 401, 429, 200, 403, 401]) states.push(await after(status))
  expect(states).toEqual(['ready', 'rejected', 'rejected', 'validated', 'validated', 'rejected'])
  await store.setApiKey(OTHER_KEY)
  expect(await open().status()).toMatchObject({ state: 'ready' })
})

test('a key that this machine cannot open hides the one in the environment', async () => {
  vi.stubEnv('ANTHROPIC_API_KEY', OTHER_KEY)
  await open().setApiKey(KEY)
  const noise = { ...fakePlatform().secrets, decrypt: async () => '\ufffd\u0100' }
  for (const keychain of [NO_KEYCHAIN, fakePlatform().secrets, noise]) {
    const store = open(keychain)
    expect(await store.status()).toMatchObject({ state: 'unavailable' })
    expect(await store.markValidated()).toMatchObject({ state: 'unavailable' })
    expect(await store.getApiKey()).toBeNull()
  }
  expect(await open().getApiKey()).toBe(KEY)
})

test.each([
  'no JSON',
  '{"version":1,"providerKey":{"ciphertext":"AAAA","version":2},"lastValidatedAt":null}',
  '{"version":1,"providerKey":{"ciphertext":"AAAA","version":1}}',
])('a file that makes no sense holds no key, and gives way to one: %s', async text => {
  writeFileSync(file, text)
  const store = open()
  expect(await store.status()).toMatchObject({ state: 'absent' })
  await store.setApiKey(KEY)
  expect(await open().getApiKey()).toBe(KEY)
})

test('a key that could not be used or kept is refused, and the stored one stays', async () => {
  const store = open()
  await store.setApiKey(KEY)
  for (const invisible of ['\u200b', '\u00ad', '\n'])
    await expect(store.setApiKey(`sk-ant-${invisible}${'k'.repeat(24)}`)).rejects.toThrow('Copy it again.')
  await expect(open(NO_KEYCHAIN).setApiKey(OTHER_KEY)).rejects.toThrow(
    'This Mac could not encrypt the provider key. Check Keychain access and try again.',
  )
  await expect(new VoiceSecretStore(folder, secrets).setApiKey(` ${'k'.repeat(19)} `)).rejects.toThrow(
    'That OpenAI API key is incomplete.',
  )
  expect(await store.getApiKey()).toBe(KEY)
  expect(readdirSync(folder)).toEqual(['secrets.json'])
})

test('changes that overlap end with the last one that the person made', async () => {
  const store = open()
  await Promise.all([store.setApiKey(KEY), store.markValidated(), store.setApiKey(OTHER_KEY)])
  expect([await store.getApiKey(), await open().getApiKey()]).toEqual([OTHER_KEY, OTHER_KEY])
  await Promise.all([store.markValidated(), store.clear()])
  expect([await store.getApiKey(), await open().getApiKey()]).toEqual([null, null])

  vi.stubEnv('ANTHROPIC_API_KEY', OTHER_KEY)
  await Promise.all([store.setApiKey(KEY), store.importEnvironmentIfNeeded()])
  expect([await store.getApiKey(), process.env.ANTHROPIC_API_KEY]).toEqual([KEY, OTHER_KEY])
})

test('a key from the environment is sealed once, and used from there until it can be', async () => {
  vi.stubEnv('ANTHROPIC_API_KEY', ` ${KEY} `)
  const without = open(NO_KEYCHAIN)
  await without.importEnvironmentIfNeeded()
  expect(await without.getApiKey()).toBe(KEY)
  expect(await without.markValidated()).toMatchObject({ state: 'validated' })
  expect(await without.status()).toMatchObject({ state: 'ready' })

  await open().importEnvironmentIfNeeded()
  expect(process.env.ANTHROPIC_API_KEY).toBeUndefined()
  vi.stubEnv('ANTHROPIC_API_KEY', OTHER_KEY)
  await open().importEnvironmentIfNeeded()
  expect([process.env.ANTHROPIC_API_KEY, await open().getApiKey()]).toEqual([OTHER_KEY, KEY])
})
