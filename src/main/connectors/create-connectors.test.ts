/*
 * Runs the connectors as createConnectors builds them against an account service from the test
 * harness and, where GitHub is called, a local GitHub. signedIn does the setup: it takes GitHub's
 * answers in the order they will be given, signs a person in, and returns the connectors with
 * tokensSent. The tests steer the service with consent and answerOnce, and judge by statuses,
 * error codes, the secrets file and the tokens that reached GitHub. Each test has its own folder
 * and service.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import {
  type AccountService,
  fails,
  json,
  startAccountService,
} from '../../../tests/harness/provider/account-service.ts'
import { fakePlatform } from '../../platform/fake.ts'
import { CONNECTOR_ORIGINS } from '../../shared/brand.ts'
import { ManagedAccountStore } from '../agent/account/managed-account-store.ts'
import { raw, startProvider } from './cloud/provider.fixture.ts'
import { createConnectors } from './create-connectors.ts'

const PASTED = 'pasted-by-the-person-0123456789'
const REJECTION = raw(401, '{"message":"Bad credentials"}')
const ACCOUNT_GET = { operation: 'account.get' }

const { secrets } = fakePlatform()
/**
 * Held before signedIn stubs fetch: the stub calls it, and would otherwise call itself without
 * end.
 */
const realFetch = fetch
let folder: string
let file: string
let service: AccountService
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-connectors-'))
  file = join(folder, 'connector-secrets.json')
  service = await startAccountService()
})
afterEach(async () => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  await service.end()
  rmSync(folder, { recursive: true, force: true })
})

/** The connectors of a person who is signed in, with a GitHub on loopback that gives these answers. */
async function signedIn(...answers: object[]) {
  const github = await startProvider(...answers)
  // Only the GitHub origin is swapped, so path and query stay, and requests to the account service
  // go through unchanged.
  vi.stubGlobal('fetch', (url: URL, init: RequestInit) =>
    realFetch(String(url).replace(CONNECTOR_ORIGINS.github, github.origin), init),
  )
  const account = new ManagedAccountStore({ folder, secrets, origin: service.origin })
  const handle = await account.requestSignIn('ada@example.org')
  service.openMail()
  await account.pollSignIn(handle)
  const tokensSent = () => github.seen.map(({ headers }) => headers.authorization?.replace('Bearer ', ''))
  return { ...createConnectors({ folder, secrets, account, devFixtures: false }), account, tokensSent }
}
const timesAsked = (route: string) => service.seen.filter(seen => seen.route.endsWith(route)).length

test('a build without an account service says what each connector lacks', async () => {
  const account = new ManagedAccountStore({ folder, secrets, origin: '' })
  // An entry without a sealed value: GitHub still has to count as not configured.
  writeFileSync(file, '{"version":2,"values":{"connector:github:token":{}}}')
  const { registry, cloud } = createConnectors({ folder, secrets, account, devFixtures: false })
  const reason = 'This build has no Orvo account service.'
  const statuses = (await registry.statuses()).filter(({ id }) => !id.startsWith('macos-'))
  expect(statuses.map(({ id, state, reason }) => `${id} ${state}: ${reason}`)).toEqual([
    'github needs-setup: A GitHub token has not been configured.',
    'google-drive unavailable: Google Drive needs an Orvo account, which this build does not offer.',
    ...['gmail', 'google-calendar', 'slack', 'notion', 'linear'].map(id => `${id} needs-setup: ${reason}`),
  ])
  expect(await cloud.summary()).toEqual({ available: false, reason, connections: [] })
})

describe('a cloud connection', () => {
  test('shows as soon as it is made or ended, though the service is not asked before every call', async () => {
    const { registry, cloud } = await signedIn()
    expect(await registry.status('slack')).toMatchObject({ state: 'needs-setup' })
    expect(await cloud.beginConnect('slack')).toBe('https://connect.nango.dev/?for=slack')
    service.consent('slack')
    expect(await registry.status('slack')).toMatchObject({
      state: 'connected',
      accountLabel: 'Slack workspace',
    })
    await registry.statuses()
    // The first status asks once; beginConnect forgets the answer, so the status after the consent
    // asks again. All of statuses() is then answered from what was remembered less than 10 seconds
    // ago.
    expect(timesAsked('/status')).toBe(2)
    expect(await registry.revoke('slack')).toMatchObject({ state: 'needs-setup' })
  })

  // The first three differ from an approved origin by scheme, by subdomain, and by a real host
  // that follows a user name. The blob has an approved origin, and only the check of its href
  // refuses it. The relative path cannot be parsed, hence the other message.
  test.each([
    ['http://connect.nango.dev/', 'The consent URL is not on an approved host.'],
    ['https://evil.connect.nango.dev/', 'The consent URL is not on an approved host.'],
    ['https://connect.nango.dev@evil.example/', 'The consent URL is not on an approved host.'],
    ['blob:https://connect.nango.dev/x', 'The consent URL is not on an approved host.'],
    ['/consent', 'The account service returned an invalid consent URL.'],
  ])('never begins at %s', async (url, message) => {
    const { cloud } = await signedIn()
    service.answerOnce('POST /api/connect/session', json({ url }))
    await expect(cloud.beginConnect('slack')).rejects.toMatchObject({ code: 'CLOUD_BAD_RESPONSE', message })
  })

  test('keeps its token until a minute before it expires', async () => {
    const { cloud } = await signedIn()
    service.consent('slack')
    // Only Date is faked: real timers go on, for the requests still run over the network.
    vi.useFakeTimers({ toFake: ['Date'] })
    service.answerOnce('POST /api/connect/token', json({ accessToken: 'undated' }))
    await cloud.token('slack')
    // An undated token counts as good for 300 seconds. After 239 seconds 61 are left, more than
    // the margin of 60, so it is reused; after 240 exactly 60 are left, which is no longer enough.
    vi.advanceTimersByTime(239_000)
    expect(await cloud.token('slack')).toBe('undated')
    vi.advanceTimersByTime(1000)
    expect(await cloud.token('slack')).toBe('slack-access-1')
  })

  test('replaces a rejected token once, and repeats nothing else', async () => {
    // Call one: token 1 is rejected, token 2 works. Call two: 2 is rejected and so is 3, which is
    // not replaced again but stays cached. Call three: 3 meets a 503, which is no rejection, so
    // there is no second request.
    const { registry, tokensSent } = await signedIn(REJECTION, {}, REJECTION, REJECTION, raw(503, '{}'))
    service.consent('github')
    await registry.invoke('github', ACCOUNT_GET)
    await expect(registry.invoke('github', ACCOUNT_GET)).rejects.toMatchObject({ code: 'GITHUB_AUTH_FAILED' })
    await expect(registry.invoke('github', ACCOUNT_GET)).rejects.toMatchObject({
      code: 'GITHUB_REQUEST_FAILED',
    })
    expect(tokensSent()).toEqual([1, 2, 2, 3, 3].map(number => `github-access-${number}`))
  })

  test('opens nothing once the person has signed out', async () => {
    const { registry, cloud, account } = await signedIn()
    service.consent('github')
    await registry.invoke('github', ACCOUNT_GET)
    // The call before has filled the cache with a status and a token; both must be out of reach
    // once the session is gone.
    await account.signOut()
    expect(await registry.status('github')).toMatchObject({ state: 'needs-setup' })
    await expect(cloud.token('github')).rejects.toThrow('Sign in to your Orvo account first.')
  })

  test('is not taken for ended when the service fails', async () => {
    const { cloud } = await signedIn()
    service.answerOnce('GET /api/connect/status', fails(404, 'Not here.'))
    expect(await cloud.summary()).toEqual({ available: true, reason: 'Not here.', connections: [] })
    service.consent('gmail')
    service.consent('slack')
    // Hits the first disconnect, which is gmail's, as the providers are ended in a fixed order.
    // The loop goes on, so slack does end.
    service.answerOnce('POST /api/connect/disconnect', fails(500, 'Later.'))
    expect(await cloud.disconnectAll()).toEqual(['gmail'])
    expect(await cloud.connections()).toMatchObject([{ provider: 'gmail' }])
  })
})

describe('a pasted GitHub token', () => {
  test('is tried itself, lies sealed, and serves once the cloud connection has ended', async () => {
    const { registry, githubToken, tokensSent } = await signedIn({ login: 'ada' }, {}, REJECTION)
    // Another label than the pasted token's account, so that the label below tells which of the
    // two serves.
    service.consent('github', 'cloud-ada')
    expect(await githubToken.set(` ${PASTED} `)).toMatchObject({ account: { login: 'ada' } })
    expect(readFileSync(file, 'utf8')).not.toContain(PASTED)
    expect(statSync(file).mode & 0o777).toBe(0o600)

    await registry.invoke('github', ACCOUNT_GET)
    expect(await registry.revoke('github')).toMatchObject({ state: 'connected', accountLabel: 'ada' })
    await expect(registry.invoke('github', ACCOUNT_GET)).rejects.toMatchObject({ code: 'GITHUB_AUTH_FAILED' })
    // The check of the pasted token uses that token although a cloud connection exists; the next
    // call prefers the cloud; after revoke the pasted one serves, and its rejection is not tried
    // again.
    expect(tokensSent()).toEqual([PASTED, 'github-access-1', PASTED])
    await githubToken.clear()
    expect(existsSync(file)).toBe(false)
  })

  test('serves while the account service is out of reach, which is why the other services cannot', async () => {
    const { registry, githubToken, tokensSent } = await signedIn({ login: 'ada' })
    await githubToken.set(PASTED)
    // The cloud check now fails, which the composite provider takes as not connected, so the
    // pasted token is used.
    await service.end()
    await registry.invoke('github', ACCOUNT_GET)
    expect(tokensSent()).toEqual([PASTED, PASTED])
    const reason = 'The account service could not be reached.'
    expect(await registry.status('slack')).toMatchObject({ state: 'needs-setup', reason })
    await githubToken.clear()
    expect(await registry.status('github')).toMatchObject({ state: 'needs-setup', reason })
  })

  test('that works is not lost to a mistyped one, and goes when it is rejected itself', async () => {
    const { registry, githubToken, tokensSent } = await signedIn({ login: 'ada' }, REJECTION, {}, REJECTION)
    await githubToken.set(PASTED)
    expect(await githubToken.set('mistyped')).toMatchObject({ refusal: expect.stringContaining('rejected') })
    expect(await registry.status('github')).toMatchObject({ accountLabel: 'ada' })
    await registry.invoke('github', ACCOUNT_GET)
    expect(tokensSent()).toEqual([PASTED, 'mistyped', PASTED])
    // This time the token that is rejected is the stored one itself, so it is removed and the file
    // goes with it.
    await githubToken.set(PASTED)
    expect(existsSync(file)).toBe(false)
  })

  test.each([
    [PASTED, REJECTION, /^GitHub rejected that token\. Check that it is valid/, false],
    [`${PASTED}\nmore`, {}, /^GitHub rejected that token\.$/, false],
    [
      PASTED,
      raw(502, '<html>'),
      /^The token was stored, but validating it failed: GitHub returned a non-JSON/,
      true,
    ],
  ])('is kept only when nothing speaks against it: %#', async (token, answer, refusal, isKept) => {
    const { githubToken } = await signedIn(answer)
    expect(await githubToken.set(token)).toEqual({ refusal: expect.stringMatching(refusal) })
    // The 401 judges the token, so nothing is stored. A 502 says nothing about it, so it stays,
    // with a refusal that tells so.
    expect(existsSync(file)).toBe(isKept)
  })
})
