/*
 * Tests the stream store by feeding it events and reading its snapshots, and the grouping by turn
 * on top of it. Most cases let each event publish at once; the first puts its own display frames
 * in place to check that publishing is batched.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { EMPTY_USAGE } from '../../../shared/usage.ts'
import { commentary, item, turn } from '../items.fixture.ts'
import type { StreamEvent } from './stream-event.ts'
import { ThreadStreamStore } from './thread-stream-store.ts'
import { bucketByTurn } from './turn-buckets.ts'

// A stub left behind would make later stores wait for frames that nobody draws.
afterEach(() => void vi.unstubAllGlobals())

/**
 * Relies on requestAnimationFrame being absent, so that each event is published before the next is
 * applied.
 */
function storeAfter(...events: StreamEvent[]): ThreadStreamStore {
  const store = new ThreadStreamStore('task')
  for (const event of events) store.apply(event)
  return store
}

test('the deltas of one frame make one snapshot, in which untouched items are the same objects', () => {
  const [growing, other] = [commentary(''), item('reasoning', { summary: '' })]
  const store = storeAfter({ type: 'snapshot', items: [growing, other], turns: [] })
  const frames: (() => void)[] = []
  // Stubbed only after the snapshot event, which has thus been published as version 1. The push
  // returns 1, which the store keeps as its frame handle, so further deltas request no second
  // frame.
  vi.stubGlobal('requestAnimationFrame', (draw: () => void) => frames.push(draw))
  const listener = vi.fn()
  store.subscribe(listener)

  for (const text of ['a', 'b', 'c']) store.apply({ type: 'agentMessageDelta', itemId: growing.id, text })
  // Neither this delta, whose kind does not match the item, nor the next, whose item is unknown,
  // may change an item.
  store.apply({ type: 'agentMessageDelta', itemId: other.id, text: 'of another kind' })
  store.apply({ type: 'agentMessageDelta', itemId: 'unknown', text: 'lost' })
  expect(store.getSnapshot().version).toBe(1)
  for (const draw of frames) draw()

  const { version, items } = store.getSnapshot()
  expect([version, frames.length, listener.mock.calls.length]).toEqual([2, 1, 1])
  expect(items).toEqual([{ ...growing, text: 'abc' }, other])
  expect(items[1]).toBe(other)
  expect(growing.text).toBe('')
})

test('a command keeps only the end of each output', () => {
  const command = item('commandExecution', { stdoutTail: 'start', stderrTail: '' })
  // These 65,533 characters and "end" fill the limit of 65,536 exactly, so the earlier "start" is
  // pushed out whole.
  const long = `${'x'.repeat(65_533)}end`
  const store = storeAfter(
    { type: 'itemStarted', item: command },
    { type: 'commandOutputDelta', itemId: command.id, stream: 'stdout', chunk: long },
    { type: 'commandOutputDelta', itemId: command.id, stream: 'stderr', chunk: 'oops' },
  )
  expect(store.getSnapshot().items).toMatchObject([{ stdoutTail: long, stderrTail: 'oops' }])
})

test.each([
  [{ willRetry: true }, { status: 'running' }],
  [{ willRetry: false }, { status: 'failed' }],
  [
    { willRetry: false, cause: 'approval_held' },
    { status: 'interrupted', endCause: 'approval_held' },
  ],
] as const)('a turn error %o leaves the turn %o', (error, expected) => {
  // The error events bring no action of their own, so the one already on the turn must survive.
  const store = storeAfter(
    { type: 'turnStarted', turn: turn({ errorAction: 'open-settings' }) },
    { type: 'turnError', turnId: 'turn', message: 'No.', ...error },
  )
  expect(store.getSnapshot().turns).toMatchObject([
    { ...expected, error: 'No.', errorAction: 'open-settings' },
  ])
})

test('a reconnect replaces the timeline, keeps the cost and confirms the messages that it holds', () => {
  const store = storeAfter(
    { type: 'itemStarted', item: commentary('gone') },
    { type: 'usage', usage: EMPTY_USAGE, costMicroUsd: 7 },
    { type: 'usage', usage: EMPTY_USAGE },
  )
  // Added out of order on purpose: the snapshot sorts by creation time, so "refused" at 1 comes
  // before "late" at 3.
  store.addOptimisticUserMessage('late', [], 3)
  store.addOptimisticUserMessage('stored', [], 2)
  store.addOptimisticUserMessage('refused', [], 1)
  store.failOptimisticUserMessage('refused')
  const stored = item('userMessage', { clientMessageId: 'stored' })
  // Carries no cost, like the second usage event, so the 7 must outlast both.
  store.apply({ type: 'snapshot', items: [stored], turns: [] })

  expect(store.getSnapshot()).toMatchObject({
    items: [stored],
    costMicroUsd: 7,
    optimistic: [
      { clientMessageId: 'refused', failed: true },
      { clientMessageId: 'late', failed: false },
    ],
  })
})

test('buckets follow the first item of each turn, also after a completion and a rewind', () => {
  const of = (turnId: string) => item('reasoning', { turnId })
  const [first, rewound, orphan] = [of('a'), of('b'), of('no record')]
  const store = storeAfter(
    {
      type: 'snapshot',
      items: [first, rewound, orphan],
      turns: ['cut off', 'a', 'b', 'empty'].map(id => turn({ id })),
    },
    { type: 'itemCompleted', item: { ...first } },
    { type: 'rewound', removedTurnIds: ['b'] },
    { type: 'itemCompleted', item: of('b') },
  )
  // The late item of "b" is ignored because that turn was rewound. "cut off" has no items and
  // stands before "a", the newest turn with items, so it gets no bucket; "empty" stands after "a"
  // and gets one at the end.
  expect(bucketByTurn(store.getSnapshot())).toEqual([
    { turnId: 'a', turn: turn({ id: 'a' }), items: [first] },
    { turnId: 'no record', items: [orphan] },
    { turnId: 'empty', turn: turn({ id: 'empty' }), items: [] },
  ])
})
