/*
 * Runs the account store against a local account service and a fake platform's secrets. Each test
 * gets its own folder and service, while the secrets are shared, so that a second store opened on
 * the same folder can unseal what the first one wrote. Most tests sign in through the mail, script
 * the service's next answer to a route, and then check what the store reports or hands out.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  type AccountService,
  type Answer,
  fails,
  json,
  startAccountService,
} from '../../../../tests/harness/provider/account-service.ts'
import { fakePlatform } from '../../../platform/fake.ts'
import { ManagedAccountStore } from './managed-account-store.ts'

const EMAIL = 'person@example.org'

let folder: string
let service: AccountService
const { secrets } = fakePlatform()
beforeEach(async () => {
  vi.spyOn(process.stderr, 'write').mockReturnValue(true)
  folder = mkdtempSync(join(tmpdir(), 'orvo-account-'))
  service = await startAccountService()
})
afterEach(async () => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  await service.end()
  rmSync(folder, { recursive: true, force: true })
})
/**
 * Each call gives a store that remembers nothing, as after a restart; only the folder carries the
 * session over.
 */
const open = (origin = service.origin) => new ManagedAccountStore({ folder, secrets, origin })
async function signedIn() {
  const store = open()
  const handle = await store.requestSignIn(EMAIL)
  // The mail has to be opened before the poll, which would otherwise answer 'pending' and store no
  // session.
  service.openMail()
  await store.pollSignIn(handle)
  return store
}

test('a person signs in by mail, stays signed in, and signs out', async () => {
  const store = open()
  const handle = await store.requestSignIn(EMAIL)
  expect(await store.pollSignIn(handle)).toEqual({ state: 'pending' })
  expect(await store.status()).toEqual({ state: 'signed-out', email: null, allowance: null })
  service.openMail()
  expect(await store.pollSignIn(handle)).toEqual({ state: 'approved', email: EMAIL })

  const later = open()
  expect(await later.status()).toEqual({ state: 'signed-in', email: EMAIL, allowance: service.allowance })
  const credential = await later.getCredential()
  expect(credential).toMatchObject({ apiKey: expect.stringContaining('session'), baseUrl: service.origin })
  expect(readFileSync(join(folder, 'account.json'), 'utf8')).not.toContain(credential?.apiKey)

  // Taken before signing out, since that removes the file. The service still accepts it
  // afterwards: signing out is local and does not end the session there.
  const session = await later.sealedSession()
  await later.signOut()
  expect(await later.getCredential()).toBeNull()
  await expect(later.serviceFetch('/api/account')).rejects.toThrow('Sign in to your Orvo account first.')
  expect((await later.optionalSessionFetch('/api/account')).status).toBe(401)
  expect(session && (await later.serviceFetchWithSession(session, '/api/account')).status).toBe(200)
})

test('a spent allowance withholds the credential, and nothing else', async () => {
  // Only the date is faked, so that requests and their timeouts still run on real timers.
  vi.useFakeTimers({ toFake: ['Date'] })
  const store = await signedIn()
  expect(await store.getCredential()).not.toBeNull()
  service.allowance.exhausted = true
  // The first look is kept for 60,000 ms. At 59,999 the old answer still counts although the
  // allowance is spent by now; one millisecond later the store asks again and learns of it.
  vi.advanceTimersByTime(59_999)
  expect(await store.getCredential()).not.toBeNull()
  vi.advanceTimersByTime(1)
  expect(await store.getCredential()).toBeNull()
  expect((await store.serviceFetch('/api/account')).ok).toBe(true)

  // What is known stays, whatever the service says instead.
  for (const answer of [fails(500, 'No.'), json({ exhausted: false })]) {
    // Moves past the kept minute, so that the store really asks. The 500 and the answer without
    // `remainingMicroUsd` both count as no answer, and the spent allowance known before stays in
    // force.
    vi.advanceTimersByTime(60_000)
    service.answerOnce('GET /api/account', answer)
    expect(await store.getCredential()).toBeNull()
  }
  // Just `remainingMicroUsd` is required. The missing amounts become 0, and the text 'true' is no
  // boolean, so `exhausted` becomes false.
  service.answerOnce('GET /api/account', json({ remainingMicroUsd: 5, exhausted: 'true' }))
  // The failed look just before has started a new minute; without this the status would repeat the
  // old allowance.
  store.invalidateAllowance()
  const allowance = { allowanceMicroUsd: 0, spentMicroUsd: 0, remainingMicroUsd: 5, exhausted: false }
  expect(await store.status()).toMatchObject({ allowance })
})

test('a service that does not answer is not asked again for a minute', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const store = await signedIn()
  const asked = () => service.seen.filter(({ route }) => route === 'GET /api/account').length
  service.answerOnce('GET /api/account', response => response.destroy())
  // The broken connection is remembered as an unknown allowance, which withholds nothing. So three
  // calls give a credential at the cost of one request.
  for (const _ of [1, 2, 3]) expect(await store.getCredential()).toMatchObject({ baseUrl: service.origin })
  expect(asked()).toBe(1)
  vi.advanceTimersByTime(60_000)
  expect(await store.status()).toMatchObject({ allowance: service.allowance })
  expect(asked()).toBe(2)
})

test('a session that the service no longer knows says so, and leaves the turns to the own key', async () => {
  const store = await signedIn()
  service.answerOnce('GET /api/account', fails(401, 'No such session.'))
  const reason = 'Your sign-in has expired. Sign in again.'
  expect(await store.status()).toEqual({ state: 'unavailable', email: EMAIL, allowance: null, reason })
  // The 401 was answered once only, so this null comes from the remembered expiry. That is tied to
  // the old stored account, and the new sign-in below is therefore looked up afresh.
  expect(await store.getCredential()).toBeNull()

  const handle = await store.requestSignIn(EMAIL)
  service.openMail()
  await store.pollSignIn(handle)
  expect(await store.status()).toMatchObject({ state: 'signed-in' })
})

test('an allowance that runs out between two looks at it withholds the credential at once', async () => {
  const store = await signedIn()
  const credential = await store.getCredential()
  // Marks the allowance as spent in memory without asking the service, whose own answer would
  // still say otherwise.
  credential?.onSpent?.()
  expect(await store.getCredential()).toBeNull()
  expect(await store.status()).toMatchObject({ allowance: { remainingMicroUsd: 0, exhausted: true } })
})

// The first case ends at the HTTP status. The other two arrive as valid JSON but fit no known
// state, the last because it lacks an email, and so are read as 'expired'.
test.each<[string, Answer]>([
  ['a fault of the service', fails(500, 'No.')],
  ['a refusal', json({ state: 'denied' })],
  ['an approval of nobody', json({ state: 'approved', sessionToken: 'token' })],
])('%s ends a sign-in and stores nothing', async (_, answer) => {
  const store = open()
  const handle = await store.requestSignIn(EMAIL)
  service.answerOnce('POST /api/auth/poll', answer)
  expect(await store.pollSignIn(handle)).toEqual({ state: 'expired' })
  expect(await store.sealedSession()).toBeNull()
})

// In order: the service's own sentence is passed on, a body that is no JSON gives the general one,
// a success without `pollSecret` is unexpected, and a dropped connection counts as unreachable.
test.each<[string, Answer]>([
  ['Too many mails.', fails(429, 'Too many mails.')],
  ['Sign-in could not be started. Try again in a moment.', response => response.writeHead(502).end('<html>')],
  ['The account service returned an unexpected response.', json({ requestId: 'request' })],
  ['The account service could not be reached.', response => response.destroy()],
])('a sign-in that does not start says: %s', async (sentence, answer) => {
  service.answerOnce('POST /api/auth/request', answer)
  await expect(open().requestSignIn(EMAIL)).rejects.toThrow(sentence)
})

test('an approval that breaks off quotes nothing of its session', async () => {
  const store = open()
  const handle = await store.requestSignIn(EMAIL)
  service.answerOnce('POST /api/auth/poll', response =>
    response.end('{"state":"approved","sessionToken":"tok'),
  )
  // The anchors make the pattern match the whole message. A plain string would also match a longer
  // one that quotes part of the token.
  await expect(store.pollSignIn(handle)).rejects.toThrow(
    /^The account service returned an unexpected response.$/,
  )
})

test('a session follows no redirect to a stranger', async () => {
  const stranger = await startAccountService()
  const store = await signedIn()
  const to =
    (location: string): Answer =>
    response =>
      response.writeHead(307, { location }).end()
  service.answerOnce('GET /api/account', to(`${stranger.origin}/api/account`))
  expect((await store.serviceFetch('/api/account')).ok).toBe(false)
  // No request at all reached the other origin, so neither did the session header. A redirect
  // within the same origin, as below, is followed.
  expect(stranger.seen).toEqual([])
  await stranger.end()
  service.answerOnce('GET /moved', to('/api/account'))
  expect((await store.serviceFetch('/moved')).ok).toBe(true)
})

test('a session that cannot be read, and a build without accounts, say so', async () => {
  await signedIn()
  // Other secrets cannot open the envelope, but the email lies beside it unsealed, so the status
  // can still name the account.
  const elsewhere = new ManagedAccountStore({
    folder,
    secrets: fakePlatform().secrets,
    origin: service.origin,
  })
  const reason = 'This Mac could not read the stored session. Sign in again.'
  expect(await elsewhere.status()).toEqual({ state: 'unavailable', email: EMAIL, allowance: null, reason })
  expect(await elsewhere.getCredential()).toBeNull()
  // A stored session that cannot be opened is an error here; the request is not quietly sent
  // without it.
  await expect(elsewhere.optionalSessionFetch('/api/account')).rejects.toThrow(reason)

  // The account file is still in the folder, but the configuration is checked before it is read.
  const none = open('')
  expect(await none.status()).toMatchObject({ state: 'not-configured', email: null })
  expect(await none.getCredential()).toBeNull()
  await expect(none.requestSignIn(EMAIL)).rejects.toThrow(
    'This build has no Orvo account service configured.',
  )
})
