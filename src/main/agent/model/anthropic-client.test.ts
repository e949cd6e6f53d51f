/*
 * Sends real HTTP requests from AnthropicClient to a local account service and checks the results,
 * relayed events, waits and headers. A test queues answers with service.model, one for each model
 * request that arrives, and then calls ask; a retry takes the next answer in the queue. An ANSWER
 * queued last therefore shows whether another try was made.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import {
  type AccountService,
  type Answer,
  breaksOff,
  declines,
  fails,
  startAccountService,
} from '../../../../tests/harness/provider/account-service.ts'
import { say, think } from '../../../../tests/harness/provider/model-script.ts'
import { AnthropicClient, type AnthropicClientOptions, type StreamOptions } from './anthropic-client.ts'
import { normalizeRequestBody } from './normalize-request-body.ts'

const ANSWER = [think('Well.'), say('Hello there.')]

let service: AccountService
// Vitest runs a function returned from beforeEach after the test, so each test ends its own
// service.
beforeEach(async () => {
  service = await startAccountService()
  return service.end
})

/** A client on the account's session, and one request of it. */
function connect(options: Partial<AnthropicClientOptions> = {}) {
  const apiKey = service.session()
  const credentials = { getCredential: async () => ({ apiKey, baseUrl: service.origin }) }
  const slept: number[] = []
  const log = vi.fn()
  const client = new AnthropicClient({
    credentials,
    log,
    // Notes the wait and returns at once, so retries cost no time and slept holds one entry for
    // each.
    sleep: async ms => void slept.push(ms),
    ...options,
  })
  const events: string[] = []
  const stop = new AbortController()
  const ask = (text = 'Hi.', more: Partial<StreamOptions> = {}) =>
    client.streamMessage(
      normalizeRequestBody({ messages: [{ role: 'user', content: [{ type: 'text', text }] }] }),
      {
        threadId: 'thread',
        turnId: 'turn',
        signal: stop.signal,
        onEvent: ({ type }) => events.push(type),
        ...more,
      },
    )
  return { client, credentials, ask, events, slept, stop, log, apiKey }
}

test('an answer arrives event by event, and is priced', async () => {
  // The library would add these headers to its requests; createSdk removes the variable before it
  // builds the client.
  vi.stubEnv('ANTHROPIC_CUSTOM_HEADERS', 'X-Gateway: token')
  onTestFinished(() => void vi.unstubAllEnvs())
  const { ask, events, apiKey } = connect()
  service.model(ANSWER)
  // 100 input tokens at 5 and 50 output tokens at 25 micro-dollars make 500 + 1250.
  expect(await ask()).toMatchObject({
    kind: 'completed',
    stopReason: 'end_turn',
    message: { content: [{ type: 'thinking' }, { type: 'text', text: 'Hello there.' }] },
    usage: { inputTokens: 100, outputTokens: 50 },
    microUsd: 500 + 1250,
  })
  expect(events).toHaveLength(11)
  expect(events.at(0)).toBe('message_start')
  expect(events.at(-1)).toBe('message_stop')
  const headers = service.seen.at(-1)?.headers
  expect(headers).toMatchObject({ 'x-api-key': apiKey, 'anthropic-beta': 'server-side-fallback-2026-07-01' })
  expect(headers).not.toHaveProperty('authorization')
  expect(headers).not.toHaveProperty('x-gateway')
})

/** What the provider sends in place of an answer. */
const sends =
  (events: { type: string }[], wasHeard: () => boolean): Answer =>
  async response => {
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    for (const event of events) response.write(`event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`)
    // A connection that breaks takes along what was not read yet.
    await vi.waitUntil(wasHeard, { timeout: 10_000 })
    response.destroy()
  }

test('a provider that is alive is heard, and one that is overloaded is asked again', async () => {
  const { ask, events, log } = connect()
  const overloaded = { type: 'error', error: { type: 'overloaded_error', message: 'Overloaded' } }
  const message = { id: 'msg', model: 'scripted', role: 'assistant', content: [], usage: {} }
  // A ping is relayed but is no part of an answer, so the break after it is retried. The second
  // attempt fails by an error event inside a 200 response, logged as 529. The third begins a
  // message that is held back and dropped, so the message_start heard below is the one of ANSWER.
  service.model(
    sends([{ type: 'ping' }], () => events.includes('ping')),
    sends([overloaded], () => log.mock.calls.length === 2),
    sends([{ type: 'message_start', message }, overloaded] as never, () => log.mock.calls.length === 3),
    ANSWER,
  )
  expect(await ask()).toMatchObject({ kind: 'completed' })
  expect(events.slice(0, 3)).toEqual(['ping', 'message_start', 'content_block_start'])
  expect(log.mock.calls.map(([{ status }]) => status)).toEqual([undefined, 529, 529])
})

test('what failed before a word was said is tried again, when the provider wishes', async () => {
  const { ask, slept, log } = connect()
  service.model(
    fails(429, 'Slow down.', { 'retry-after': '2' }),
    breaksOff(ANSWER, 0),
    fails(529, 'Busy.'),
    ANSWER,
  )
  expect(await ask()).toMatchObject({ kind: 'completed' })
  expect(slept[0]).toBe(2000)
  // Without a retry-after the wait is random, below 500 × 2^attempt: under 1000 ms for attempt 1,
  // under 2000 ms for attempt 2.
  expect(slept[1]).toBeLessThan(1000)
  expect(slept[2]).toBeLessThan(2000)
  expect(log.mock.calls.map(([{ status, attempt }]) => [status, attempt])).toEqual([
    [429, 0],
    [undefined, 1],
    [529, 2],
  ])
})

test('whoever waits for the next try hears that we are alive', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const sleep = async () => {
    // The keep-alive starts only after sleep has returned its promise. Without this pause the
    // clock would jump before there was an interval to fire.
    await Promise.resolve()
    vi.advanceTimersByTime(60_000)
  }
  const { ask, events } = connect({ sleep })
  service.model(fails(529, 'Busy.'), ANSWER)
  await ask()
  expect(events.slice(0, 3)).toEqual(['ping', 'ping', 'message_start'])
})

// A row holds a name, the answers that come before ANSWER and part of the expected error. The
// answer cut off after a word is retryable, yet is not tried again here, since some of it was
// relayed. A wait of 181 seconds is just over the 180,000 ms that are honoured.
test.each([
  ['a request it cannot read', [fails(400, 'What?')], { status: 400, retryable: false }],
  ['an answer cut off after a word', [breaksOff(ANSWER, 3)], { retryable: true }],
  ['an answer that ends too soon', [breaksOff(ANSWER, 3, 'end')], { retryable: false }],
  [
    'a wait longer than the daemon’s patience',
    [fails(429, 'No.', { 'retry-after': '181' })],
    { status: 429 },
  ],
  ['one failure too many', Array(4).fill(fails(500, 'Sorry.')), { status: 500, requestId: 'req_1' }],
])('gives up at %s', async (_, answers, failure) => {
  const { ask, slept } = connect()
  service.model(...answers, ANSWER)
  expect(await ask()).toMatchObject({ kind: 'error', ...failure })
  // No wait follows the last failure: four 500s give three waits, the default maxRetries, and a
  // single failure gives none.
  expect(slept).toHaveLength(answers.length - 1)
})

test('a limit that never passes is reported within minutes, however patient the request', async () => {
  vi.useFakeTimers({ toFake: ['performance'] })
  onTestFinished(() => void vi.useRealTimers())
  const { ask } = connect({ sleep: async ms => void vi.advanceTimersByTime(ms) })
  // Failures come at 0, 60, 120, 180 and 240 seconds of the faked clock. Up to 180 the limit is 30
  // retries; at 240 the patience is over, the limit falls back to 3, and attempt 4 is the last of
  // five requests.
  service.model(...Array(9).fill(fails(429, 'Later.', { 'retry-after': '60' })))
  expect(await ask('Hi.', { betweenTries: wait => wait })).toMatchObject({ kind: 'error', status: 429 })
  expect(service.asked).toHaveLength(5)
})

test('half an emoji does not reach a provider that would refuse it', async () => {
  const { ask } = connect()
  service.model(ANSWER)
  // The whole emoji stays and the lone half becomes U+FFFD. The third part is a typed backslash
  // followed by letters, which looks much like an escaped half in the JSON body and has to stay as
  // it is.
  await ask('\n🎉 \ud83c \\ud83c \\')
  expect(service.asked[0]?.messages[0]?.content[0]?.text).toBe('\n🎉 \ufffd \\ud83c \\')
})

test("when the account's allowance runs out, the person's own key pays for the same request", async () => {
  let isSpent = false
  const [baseUrl, session, ownKey] = [service.origin, service.session(), service.session()]
  const onSpent = () => {
    isSpent = true
  }
  const getCredential = async () =>
    isSpent ? { apiKey: ownKey, baseUrl } : { apiKey: session, baseUrl, onSpent }
  const { ask } = connect({ credentials: { getCredential } })
  // The first 402 calls onSpent, which switches getCredential to the own key, and the request
  // starts over with it. That credential has no onSpent, so the 402 of the second ask is reported.
  service.model(fails(402, 'Spent.'), ANSWER, fails(402, 'Your credit balance is too low.'))
  expect(await ask()).toMatchObject({ kind: 'completed' })
  expect(service.seen.map(({ headers }) => headers['x-api-key'])).toEqual([session, ownKey])
  expect(await ask()).toMatchObject({ kind: 'error', status: 402 })
})

test('a refusal is paid for and no answer', async () => {
  const { ask } = connect()
  service.model(declines(ANSWER, { category: 'cyber', explanation: 'No.' }), declines([]))
  expect(await ask()).toMatchObject({
    kind: 'refusal',
    category: 'cyber',
    explanation: 'No.',
    microUsd: 1750,
  })
  expect(await ask()).toMatchObject({ kind: 'refusal', category: null, explanation: null })
})

test('stopping ends an answer, and a wait for the next try', async () => {
  const answering = connect()
  service.model([say('One '), () => answering.stop.abort(), say('two.')])
  expect(await answering.ask()).toEqual({ kind: 'aborted' })

  // An undefined sleep brings back the client's default, a real wait that the signal can end. The
  // log is written just before that wait, so the abort set off by setImmediate falls into it
  // instead of preceding it.
  const waiting = connect({ sleep: undefined })
  waiting.log.mockImplementation(() => setImmediate(() => waiting.stop.abort()))
  service.model(fails(429, 'Later.', { 'retry-after': '100' }))
  expect(await waiting.ask()).toEqual({ kind: 'aborted' })
})

test('no key goes to another host', async () => {
  const { ask, client, credentials } = connect()
  const visits: string[] = []
  const stranger = createServer((request, response) => {
    visits.push(`${request.url}`)
    response.end('{}')
  }).listen(0, '127.0.0.1')
  onTestFinished(() => void stranger.close())
  await expect.poll(() => stranger.listening).toBe(true)
  const away = `http://127.0.0.1:${(stranger.address() as AddressInfo).port}/`
  // The redirect to the other port ends the first ask with its 307. The one to a path on the same
  // origin is followed to ANSWER.
  service.model(fails(307, '', { location: away }), fails(307, '', { location: '/v1/messages' }), ANSWER)
  expect(await ask()).toMatchObject({ kind: 'error', status: 307 })
  expect(await ask()).toMatchObject({ kind: 'completed' })
  service.answerOnce('GET /v1/models', fails(301, '', { location: away }))
  expect(await client.validateCredential(credentials)).toMatchObject({ ok: false })
  expect(await client.validateCredential(credentials)).toEqual({ ok: true })
  expect(visits).toEqual([])
})

test('a key that the service says back is told to nobody', async () => {
  const { ask, client, credentials, apiKey, log } = connect()
  service.model(fails(401, `Unknown: ${apiKey}`))
  service.answerOnce('GET /v1/models', fails(401, `Unknown: ${apiKey}`))
  // Gathers the places where the message could surface: the result, the validation and the log.
  // Finding 'Unknown' proves that the service's text was passed on, with the key taken out.
  const told = JSON.stringify([await ask(), await client.validateCredential(credentials), log.mock.calls])
  expect(told).toContain('Unknown')
  expect(told).not.toContain(apiKey)
})

test('a credential is asked for at every request', async () => {
  const { client, credentials, ask } = connect()
  credentials.getCredential = async () => ({ apiKey: '', baseUrl: service.origin })
  expect(await ask()).toEqual({ kind: 'no_credential' })
  expect(await client.hasCredential()).toBe(false)
  expect(await client.validateCredential(credentials)).toEqual({
    ok: false,
    message: 'No provider key is configured.',
  })
  // The client caches its library instance by key and base URL, so the second round would send the
  // first key if that cache ignored the change.
  for (const apiKey of [service.session(), service.session()]) {
    credentials.getCredential = async () => ({ apiKey, baseUrl: service.origin })
    service.model(ANSWER)
    expect(await ask()).toMatchObject({ kind: 'completed' })
    expect(service.seen.at(-1)?.headers['x-api-key']).toBe(apiKey)
  }
})
