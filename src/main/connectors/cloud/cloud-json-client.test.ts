/*
 * Drives CloudJsonClient over real HTTP against providers started on the spot, which replay the
 * given answers and record what they were sent in `seen`. Each test builds its client through one
 * helper, makes a request and checks the parsed value or the error. Between them the tests cover
 * where the token may go, how failures are worded, and the bounds on time and size.
 */
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, test, vi } from 'vitest'
import { CloudJsonClient } from './cloud-json-client.ts'
import { endless, fixedToken, raw, startProvider, TOKEN } from './provider.fixture.ts'

const MIB = 1024 * 1024

const clientAt = (apiBase: string, secrets = fixedToken()) =>
  new CloudJsonClient({
    connectorId: 'x',
    providerName: 'X',
    errorPrefix: 'X',
    secretReference: '',
    secrets,
    apiBase,
  })

test('the token goes to the API origin and nowhere else', async () => {
  const stranger = await startProvider()
  const provider = await startProvider(raw(307, '', { location: stranger.origin }))
  const secrets = fixedToken()
  const opened = vi.spyOn(secrets, 'withSecret')
  const client = clientAt(`${provider.origin}/v3?dropped`, secrets)
  // The second form, "//host:port", takes its scheme from the base, yet still resolves to another
  // origin.
  for (const path of [stranger.origin, stranger.origin.replace('http:', '')]) {
    await expect(client.request(path)).rejects.toMatchObject({ code: 'X_INVALID_URL' })
  }
  // The origin is compared before `withSecret` is called, so a stray path never opens the secret.
  expect(opened).not.toHaveBeenCalled()

  // "user" has no leading slash, so it lands under "/v3/"; the base's query is dropped when the
  // base is normalised.
  await expect(client.request('user')).rejects.toThrow('redirect')
  expect(provider.seen).toMatchObject([
    { line: 'GET /v3/user', headers: { authorization: `Bearer ${TOKEN}` } },
  ])
  expect(stranger.seen).toEqual([])
  expect(() => clientAt('http://example.org')).toThrow('X API base must use HTTPS.')
})

// Size is checked first, then JSON, then status: a 401 with an HTML body is therefore a bad
// response, not a failed authorisation.
test.each([
  [raw(401, '{"error":{"message":"No."}}'), 'X_AUTH_FAILED', 'X request failed with status 401: No.'],
  [raw(400, '{"errors":[{"message":"Odd."}]}'), 'X_REQUEST_FAILED', 'X request failed with status 400: Odd.'],
  [
    raw(403, `{"message":"Not ${TOKEN}"}`),
    'X_REQUEST_FAILED',
    'X request failed with status 403: Not [redacted]',
  ],
  [raw(500, ''), 'X_REQUEST_FAILED', 'X request failed with status 500: Request failed.'],
  [
    raw(429, '', { 'retry-after': '60' }),
    'X_REQUEST_FAILED',
    'X request failed with status 429: Request failed.\nRetry-After: 60',
  ],
  [raw(401, '<html>'), 'X_BAD_RESPONSE', 'X returned a non-JSON response.'],
  [raw(500, '0'.padEnd(MIB + 1)), 'X_RESULT_TOO_LARGE', 'X returned more than 1048576 bytes.'],
  [endless, 'X_RESULT_TOO_LARGE', 'X returned more than 1048576 bytes.'],
])('a failed answer has a code and a sentence: %#', async (answer, code, message) => {
  const { origin } = await startProvider(answer)
  await expect(clientAt(origin).request('/')).rejects.toMatchObject({ code, message })
})

test('an answer that stalls halfway is given up, also after a garbage collection', async () => {
  setFlagsFromString('--expose-gc')
  const { origin } = await startProvider(response => response.write('{'))
  const deadline = new AbortController()
  const sent = vi.spyOn(globalThis, 'fetch')
  const request = clientAt(origin).request('/', { signal: deadline.signal })
  // Once fetch has fulfilled, the headers are in, so the abort must interrupt the reading of the
  // body.
  await expect.poll(() => sent.mock.settledResults[0]?.type).toBe('fulfilled')
  sent.mockRestore()
  runInNewContext('gc()')
  deadline.abort(new Error('Too late.'))
  await expect(request).rejects.toThrow('Too late.')
})

test('an empty answer is null, and one of exactly the limit is read', async () => {
  // A 7 padded with spaces to 1048576 bytes is still valid JSON, and only a larger size is turned
  // down.
  const { origin } = await startProvider(raw(204, ''), raw(200, '7'.padEnd(MIB)))
  expect(await clientAt(origin).request('/')).toBeNull()
  expect(await clientAt(origin).request('/')).toBe(7)
})

// Trimming leaves nothing of the first token, but keeps the line break inside the second.
test.each([
  [' ', 'x is unavailable: The connection token is empty.'],
  ['first\nsecond', 'x is unavailable: The connection token is malformed.'],
])('the token %j is neither sent nor quoted', async (token, message) => {
  await expect(clientAt('http://127.0.0.1:9', fixedToken(token)).request('/')).rejects.toMatchObject({
    message,
  })
})
