/*
 * Runs ModelProxy with an AnthropicClient and a UsageLedger against the harness's account service,
 * and checks what the daemon is told, which answers are charged and which requests must wait. A
 * test scripts the service with `service.model`, sends requests through `ask` and waits with
 * `last` for the frame that ends a stream; `service.asked` tells which requests got through. Held
 * answers keep a stream open, so that its place and its reserved money stay taken while later
 * requests queue up behind it. The budget tests express their limits in multiples of `fullCost`,
 * the most that the shared body can cost.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import {
  type AccountService,
  type Answer,
  breaksOff,
  declines,
  fails,
  startAccountService,
} from '../../../../tests/harness/provider/account-service.ts'
import { pause, type Step, say, streamStep } from '../../../../tests/harness/provider/model-script.ts'
import type { FailureKind } from '../../../shared/daemon/turn-failure.ts'
import { WORKER_ROUTES } from '../../../shared/model-routes.ts'
import { AnthropicClient } from './anthropic-client.ts'
import { ModelProxy, type ModelProxyOptions } from './model-proxy.ts'
import { normalizeRequestBody } from './normalize-request-body.ts'
import { reserveMicroUsd } from './prices.ts'
import { UsageLedger } from './usage-ledger.ts'

/** The first request loads the provider's library. */
const PATIENCE_MS = 60_000
/**
 * Must match the proxy's own constant of this name, which is not exported.
 */
const INTERRUPTED = 'the turn was interrupted'
/**
 * Names neither a model nor a length, so `normalizeRequestBody` fills them in; the budget tests
 * rely on the 64,000 answer tokens that result.
 */
const body = { messages: [{ role: 'user', content: [{ type: 'text', text: 'Hi.' }] }] }

let service: AccountService
beforeEach(async () => {
  service = await startAccountService()
  // Vitest calls the function returned here after the test, so each test's service is shut down.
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
      // The parameters are cloned so that a frame keeps the state it had when it was sent.
      notifyServer: (method, params) =>
        void frames.push({ method, ...structuredClone(params as { streamId: string }) }),
    },
    ...options,
  })
  // Resolves as soon as the stream has its id, perhaps long before an answer; it rejects when the
  // request fails while it is prepared.
  const ask = async (threadId = 'thread', turnId = 'turn') =>
    (await proxy.handleModelRequest({ threadId, turnId, body })).streamId
  const last = (streamId: string) =>
    vi.waitFor(() => {
      // Only "end" and "error" frames carry no event. Throwing makes `waitFor` try again until one
      // of them is there.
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
  // The check runs inside the proxy's callback: if it throws, the stream ends with an error, and
  // the expectation of "model/stream/end" fails as well.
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

// The last column is how often usage is recorded. A refusal is a billed answer and goes through
// `#recordUsage`; a 402 or a broken connection brings no usage to record.
test.each<[string, Step | Answer, object, FailureKind, number]>([
  [
    'a refusal',
    declines([], { category: 'cyber', explanation: 'No.' }),
    { message: 'refusal:cyber — No.' },
    'declined',
    1,
  ],
  ['a refusal without a word', declines([]), { message: 'refusal:unspecified' }, 'declined', 1],
  [
    'a spent allowance',
    fails(402, 'Spent.'),
    { message: expect.stringContaining('Spent.'), status: 402 },
    'allowance_spent',
    0,
  ],
  [
    'a cut connection',
    breaksOff([say('One two')], 2),
    { message: 'Connection error.' },
    'connection_lost',
    0,
  ],
])('%s ends the stream with a sentence and its kind', async (_, answer, expected, kind, paid) => {
  const onUsage = vi.fn()
  const { ask, last } = connect({ onUsage })
  service.model(answer)
  expect(await last(await ask())).toEqual({ method: 'model/stream/error', ...expected, failure: { kind } })
  expect(onUsage).toHaveBeenCalledTimes(paid)
})

// `onUsage` runs before the end is sent, so its exception reaches the catch in `#serve` and
// becomes the stream's only final frame.
test('a usage that cannot be stored fails the stream', async () => {
  const { ask, last } = connect({
    onUsage: () => {
      throw new Error('The disk is full.')
    },
  })
  service.model([say('Hi.')])
  expect(await last(await ask())).toMatchObject({
    method: 'model/stream/error',
    message: 'The disk is full.',
  })
})

test('four streams run, the others follow in order, and whoever is stopped leaves the line', async () => {
  const { proxy, ask, last } = connect()
  const answers = Array.from({ length: 4 }, held)
  // No answer is scripted for the sixth turn, which is stopped in the line and never asks the
  // service.
  service.model(...answers, [say('five')], [say('seven')])
  const ids: string[] = []
  for (const turn of [1, 2, 3, 4, 5, 6, 7]) ids.push(await ask('thread', `turn${turn}`))
  await expect.poll(() => service.asked).toHaveLength(4)
  expect(proxy.cancelTurn('turn6')).toBe(1)
  expect(await last(ids[5] ?? '')).toMatchObject({ message: INTERRUPTED })
  // Stopping a waiting request frees no place, so the fifth still has to wait.
  expect(service.asked).toHaveLength(4)
  answers[2]?.letGo()
  for (const id of [ids[2], ids[4], ids[6]])
    expect(await last(id ?? '')).toMatchObject({ method: 'model/stream/end' })

  const more = [await ask('other'), await ask('other')]
  // Turns 1, 2 and 4 are still held, and the two new requests make five, whether they run or wait.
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
  // Faked only now, so that the second request's keep-alive timer is the fake one, and only for
  // intervals, since the rest still needs real time. A ping every 30 seconds makes two in the 60
  // simulated ones.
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

test('a request that nobody could repeat is tried for minutes, and gives up its place meanwhile', async () => {
  const apiKey = service.session()
  const waiting = pause()
  const client = new AnthropicClient({
    credentials: { getCredential: async () => ({ apiKey, baseUrl: service.origin }) },
    // Stands in for the pause between tries, so the test decides when the first one is over.
    sleep: async () => waiting.here(),
  })
  const { ask, last, frames, proxy } = connect({
    client,
    concurrency: 1,
    isUnattended: threadId => threadId === 'mission',
  })
  const busy = fails(529, 'Busy.')
  service.model(busy, [say('Hello.')], ...Array(29).fill(busy), [say('Done.')])
  const streamId = await ask('mission')
  await waiting.reached
  // With a concurrency of 1, this request can finish only because `#giveWay` took the waiting one
  // out of the running set.
  expect(await last(await ask('other'))).toEqual({ method: 'model/stream/end' })
  waiting.release()
  expect(await last(streamId)).toEqual({ method: 'model/stream/end' })
  const pings = frames.filter(frame => frame.streamId === streamId && frame.event?.type === 'ping')
  // One ping for each failed try: the first and the 29 after it.
  expect(pings).toHaveLength(30)

  // The agent waits only seconds for its guardian.
  service.model(...Array(4).fill(busy))
  // The thread is unattended here too, but a request this short skips the line and holds no place,
  // so `isPatient` is false and four failures are enough to end it.
  const { model, maxTokens } = WORKER_ROUTES.guardian
  const question = { ...body, model, max_tokens: maxTokens }
  const guardian = await proxy.handleModelRequest({ threadId: 'mission', turnId: 'turn', body: question })
  expect(await last(guardian.streamId)).toMatchObject({ failure: { kind: 'provider_failed' } })
})

test('a request that is stopped while it is prepared neither runs nor reserves', async () => {
  const missionBudget = vi.fn(() => null)
  const { proxy, ask } = connect({
    missionBudget,
    resolveBody: async given => {
      // The stream is registered before the first await, so this finds it although `ask` has
      // returned no id yet. `#prepare` then throws before the budget is opened.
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

const OUTPUT_MICRO_USD = 25
/**
 * Includes the price of the longest answer: 64,000 tokens at 25 are 1,600,000, and the input comes
 * on top.
 */
const fullCost = reserveMicroUsd(normalizeRequestBody(body))

test("a Mission's requests wait for its others, in the order they came, and no other task does", async () => {
  const spend = { microUsd: 0 }
  const onMissionSpendRefused = vi.fn()
  const { ask, last, proxy } = connect({
    missionBudget: threadId =>
      threadId === 'task'
        ? null
        : { key: 'mission', capMicroUsd: 2.5 * fullCost, spentMicroUsd: spend.microUsd },
    onUsage: ({ microUsd }) => {
      spend.microUsd += microUsd
    },
    onMissionSpendRefused,
  })
  const [first, second] = [held(), held()]
  service.model(first, second)
  const open = [await ask('leader'), await ask('child')]
  await expect.poll(() => service.asked).toHaveLength(2)
  const [third, fourth] = [await ask('other child', 'third'), await ask('leader', 'fourth')]
  service.model([say('A task.')])
  expect(await last(await ask('task'))).toMatchObject({ method: 'model/stream/end' })
  expect(service.asked).toHaveLength(3)

  // Whoever is stopped while it waits makes way for the next.
  expect(proxy.cancelTurn('third')).toBe(1)
  expect(await last(third)).toMatchObject({ message: INTERRUPTED })
  service.model([say('four')])
  // Until now the fourth needed room for three. With the second closed, it needs twice the full
  // cost, which still fits beside the little that was spent.
  second.letGo()
  for (const id of [open[1], fourth])
    expect(await last(`${id}`)).toMatchObject({ method: 'model/stream/end' })
  first.letGo()
  await last(`${open[0]}`)
  expect(onMissionSpendRefused).not.toHaveBeenCalled()
})

test('the last of a budget goes into shorter answers, until too little is left for one', async () => {
  const capMicroUsd = 5_000_000
  let spentMicroUsd = capMicroUsd - fullCost
  const onMissionSpendRefused = vi.fn()
  const { ask, last } = connect({
    missionBudget: () => ({ key: 'mission', capMicroUsd, spentMicroUsd }),
    onMissionSpendRefused,
  })
  // Falls short of the full cost by 60,000 tokens' worth, which leaves an answer of exactly 4000,
  // the least that `affordableBody` allows.
  const shortest = fullCost - (64_000 - 4000) * OUTPUT_MICRO_USD
  for (const rest of [fullCost, fullCost - 1, shortest]) {
    spentMicroUsd = capMicroUsd - rest
    service.model([say('Well.')])
    await last(await ask())
  }
  expect(service.asked).toMatchObject([{ max_tokens: 64_000 }, { max_tokens: 63_999 }, { max_tokens: 4000 }])
  // One micro-dollar less costs a whole token: 3999 is below the minimum, so `open` refuses the
  // request before it gets a stream.
  spentMicroUsd++
  await expect(ask('child')).rejects.toMatchObject({
    code: -32006,
    message: expect.stringMatching(
      /^this Mission has spent \$4\.\d\d of its \$5\.00 budget, which leaves too little/,
    ),
    data: { spentMicroUsd, capMicroUsd, reserveMicroUsd: fullCost, mission: true },
  })
  expect(onMissionSpendRefused).toHaveBeenCalledExactlyOnceWith('child')
})

test('a request that waits for others is refused when these have spent the rest', async () => {
  let spentMicroUsd = 0
  const { ask, last } = connect({
    missionBudget: () => ({ key: 'mission', capMicroUsd: 1.5 * fullCost, spentMicroUsd }),
  })
  const first = held()
  service.model(first)
  await ask('child')
  const waiting = await ask('leader')
  // Nothing is left now. `hasRoomFor` caps the need at the rest, so the waiting request leaves the
  // line instead of hanging there, and `affordableBody` refuses it in `#run`. As its id was
  // already given out, the refusal arrives as a stream error.
  spentMicroUsd = 1.5 * fullCost
  first.letGo()
  expect(await last(waiting)).toMatchObject({
    method: 'model/stream/error',
    failure: { kind: 'spend_limit' },
  })
  expect(service.asked).toHaveLength(1)
})

test('the guardian waits neither for long answers nor for what they may cost', async () => {
  const { ask, last, proxy } = connect({
    concurrency: 1,
    // The held answer reserves the whole budget and takes the only place. The guardian's request
    // passes by both, and is measured only against what was really spent, which is nothing.
    missionBudget: () => ({ key: 'mission', capMicroUsd: fullCost, spentMicroUsd: 0 }),
  })
  service.model(held())
  await ask()
  await ask()
  await expect.poll(() => service.asked).toHaveLength(1)
  service.model([say('{}')])
  const { model, maxTokens } = WORKER_ROUTES.guardian
  const { streamId } = await proxy.handleModelRequest({
    threadId: 'thread',
    turnId: 'turn',
    body: { ...body, model, max_tokens: maxTokens },
  })
  expect(await last(streamId)).toEqual({ method: 'model/stream/end' })
  proxy.cancelAll()
})
