import { beforeEach, expect, test, vi } from 'vitest'
import {
  type AccountService,
  type Answer,
  breaksOff,
  declines,
  fails,
  startAccountService,
} from '../../../../tests/harness/provider/account-service.ts'
import { type Step, say, streamStep } from '../../../../tests/harness/provider/model-script.ts'
import { AnthropicClient } from './anthropic-client.ts'
import { ModelProxy, type ModelProxyOptions } from './model-proxy.ts'
import { normalizeRequestBody } from './normalize-request-body.ts'
import { reserveMicroUsd } from './prices.ts'
import { UsageLedger } from './usage-ledger.ts'

/** The first request loads the provider's library. */
const PATIENCE_MS = 60_000
const INTERRUPTED = 'the turn was interrupted'
const body = { messages: [{ role: 'user', content: [{ type: 'text', text: 'Hi.' }] }] }

let service: AccountService
beforeEach(async () => {
  service = await startAccountService()
  return service.end
})

/** A proxy on the account's session; `last` waits for the last word on a stream. */
function connect(options: Partial<ModelProxyOptions> = {}) {
  const apiKey = service.session()
  const credentials = { getCredential: vi.fn(async () => ({ apiKey, baseUrl: service.origin })) }
  const frames: { method: string; streamId: string; event?: { type: string } }[] = []
  const proxy = new ModelProxy({
    client: new AnthropicClient({ credentials, maxRetries: 0 }),
    usage: new UsageLedger(),
    notifier: {
      notifyServer: (method, params) =>
        void frames.push({ method, ...structuredClone(params as { streamId: string }) }),
    },
    ...options,
  })
  const ask = async (threadId = 'thread', turnId = 'turn') =>
    (await proxy.handleModelRequest({ threadId, turnId, body })).streamId
  const last = (streamId: string) =>
    vi.waitFor(() => {
      const end = frames.findLast(frame => frame.streamId === streamId && !frame.event)
      if (!end) throw new Error('The stream has not ended.')
      const { streamId: _, ...word } = end
      return word
    }, PATIENCE_MS)
  return { proxy, credentials, frames, ask, last }
}

/** An answer that waits until it is let go. */
function held(): Step & { letGo: () => void } {
  let letGo = () => {}
  const wait = new Promise<void>(resolve => {
    letGo = resolve
  })
  return Object.assign([say('One'), () => wait, say('two')], { letGo: () => letGo() })
}

test('every event is relayed, and what it cost is told before the end', async () => {
  const onUsage = vi.fn(() => expect(frames.at(-1)?.event?.type).toBe('message_stop'))
  const { ask, last, frames } = connect({ onUsage })
  service.model([say('Hello there.')])
  const streamId = await ask()
  expect(await last(streamId)).toEqual({ method: 'model/stream/end' })
  const sent = []
  for await (const event of streamStep([say('Hello there.')])) sent.push(event)
  expect(frames.flatMap(({ event }) => event ?? [])).toEqual(sent)
  expect(onUsage).toHaveBeenCalledExactlyOnceWith({
    threadId: 'thread',
    turnId: 'turn',
    model: 'scripted',
    usage: expect.objectContaining({ inputTokens: 100, outputTokens: 50 }),
    microUsd: 1750,
    threadMicroUsd: 1750,
    turnMicroUsd: 1750,
    cacheReadInputTokens: 0,
    suspectedCacheInvalidator: false,
    source: 'included',
  })
})

test.each<[string, Step | Answer, object, number]>([
  [
    'a refusal',
    declines([], { category: 'cyber', explanation: 'No.' }),
    { message: 'refusal:cyber — No.' },
    1,
  ],
  ['a refusal without a word', declines([]), { message: 'refusal:unspecified' }, 1],
  ['a spent allowance', fails(402, 'Spent.'), { message: expect.stringContaining('Spent.'), status: 402 }, 0],
  ['a cut connection', breaksOff([say('One two')], 2), { message: 'Connection error.' }, 0],
])('%s ends the stream with a sentence', async (_, answer, expected, paid) => {
  const onUsage = vi.fn()
  const { ask, last } = connect({ onUsage })
  service.model(answer)
  expect(await last(await ask())).toEqual({ method: 'model/stream/error', ...expected })
  expect(onUsage).toHaveBeenCalledTimes(paid)
})

test('a usage that cannot be stored fails the stream', async () => {
  const { ask, last } = connect({
    onUsage: () => {
      throw new Error('The disk is full.')
    },
  })
  service.model([say('Hi.')])
  expect(await last(await ask())).toEqual({ method: 'model/stream/error', message: 'The disk is full.' })
})

test('four streams run, the others follow in order, and whoever is stopped leaves the line', async () => {
  const { proxy, ask, last } = connect()
  const answers = Array.from({ length: 4 }, held)
  service.model(...answers, [say('five')], [say('seven')])
  const ids: string[] = []
  for (const turn of [1, 2, 3, 4, 5, 6, 7]) ids.push(await ask('thread', `turn${turn}`))
  await expect.poll(() => service.asked).toHaveLength(4)
  expect(proxy.cancelTurn('turn6')).toBe(1)
  expect(await last(ids[5] ?? '')).toMatchObject({ message: INTERRUPTED })
  expect(service.asked).toHaveLength(4)
  answers[2]?.letGo()
  for (const id of [ids[2], ids[4], ids[6]])
    expect(await last(id ?? '')).toMatchObject({ method: 'model/stream/end' })

  const more = [await ask('other'), await ask('other')]
  expect(proxy.inFlight).toBe(5)
  expect(proxy.cancelAll()).toBe(5)
  for (const id of [...ids.slice(0, 2), ...more])
    expect(await last(id)).toMatchObject({ message: INTERRUPTED })
  await expect.poll(() => proxy.inFlight).toBe(0)
  service.model([say('again')])
  expect(await last(await ask())).toMatchObject({ method: 'model/stream/end' })
})

test('whoever waits in line hears that we are alive', async () => {
  const { proxy, ask, frames } = connect({ concurrency: 1 })
  service.model(held())
  await ask()
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  try {
    const streamId = await ask()
    vi.advanceTimersByTime(60_000)
    expect(frames.filter(frame => frame.streamId === streamId)).toEqual(
      Array(2).fill({ method: 'model/stream/event', streamId, event: { type: 'ping' } }),
    )
  } finally {
    vi.useRealTimers()
    proxy.cancelAll()
  }
})

test('a request that is stopped while it is prepared neither runs nor reserves', async () => {
  const missionBudget = vi.fn(() => null)
  const { proxy, ask } = connect({
    missionBudget,
    resolveBody: async given => {
      proxy.cancelThread('thread')
      return given
    },
  })
  await expect(ask()).rejects.toMatchObject({ code: -32004, message: INTERRUPTED })
  expect(proxy.inFlight).toBe(0)
  expect(missionBudget).not.toHaveBeenCalled()
})

test('without a credential nothing starts', async () => {
  const { proxy, credentials, ask } = connect()
  credentials.getCredential.mockResolvedValue({ apiKey: '', baseUrl: '' })
  await expect(ask()).rejects.toMatchObject({
    code: -32005,
    message: 'no provider key is configured; add one in settings to run a turn',
  })
  expect(proxy.inFlight).toBe(0)
})

test('a Mission never spends more than its budget, whoever asks at the same time', async () => {
  const step = reserveMicroUsd(normalizeRequestBody(body))
  let capMicroUsd: number | null = 4_200_000 + 2 * step - 1
  const onMissionSpendRefused = vi.fn()
  const { ask, last } = connect({
    missionBudget: () => ({ key: 'mission', capMicroUsd, spentMicroUsd: 4_200_000 }),
    onMissionSpendRefused,
  })
  service.model([say('one')], [say('two')], [say('three')], [say('four')])
  const [first, second] = await Promise.allSettled([ask('parent'), ask('child')])
  expect(second).toMatchObject({
    reason: {
      code: -32006,
      message: expect.stringMatching(
        /^this Mission has spent \$4\.20 of its \$7\.\d\d budget, which leaves too little/,
      ),
      data: { spentMicroUsd: 4_200_000, reservedMicroUsd: step, reserveMicroUsd: step, mission: true },
    },
  })
  expect(onMissionSpendRefused).toHaveBeenCalledExactlyOnceWith('child')

  // What the first kept back is free again, and the whole of a budget may be spent.
  await last(first.status === 'fulfilled' ? first.value : '')
  capMicroUsd = 4_200_000 + 2 * step
  for (const streamId of await Promise.all([ask(), ask()])) await last(streamId)
  capMicroUsd = null
  await last(await ask())
  expect(onMissionSpendRefused).toHaveBeenCalledTimes(1)
})
