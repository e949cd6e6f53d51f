/*
 * Drives the stream broker through a real RpcPeer: each simulated frame is a JSON-RPC notification
 * on a line of its own, so parsing, routing by stream id and delivery to the listener are
 * exercised together. The tests differ in when a consumer joins relative to the frames, and in how
 * its promise settles. Time is faked, which lets the idle and unclaimed limits pass at once and
 * lets pending timers be counted as a check for leftovers.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { RpcPeer } from '../rpc-peer.ts'
import { serveModelStreams } from './stream-broker.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** The daemon's end of the link, with `send` for what the main process says of a stream. */
function open() {
  // Writing does nothing because these tests only feed notifications in and expect no reply.
  const peer = new RpcPeer({ write: () => {} })
  const send = (what: 'event' | 'error' | 'end', streamId: string, members: object = {}) =>
    peer.ingest(
      Buffer.from(
        `${JSON.stringify({ jsonrpc: '2.0', method: `model/stream/${what}`, params: { streamId, ...members } })}\n`,
      ),
    )
  const heard: unknown[] = []
  return { broker: serveModelStreams(peer), send, heard, hear: (event: unknown) => void heard.push(event) }
}

// All four early frames wait in one list, event 3 included, as the end has not been processed yet.
// Consuming replays them in order; the end marks the stream ended, so 3 and later 4 are dropped.
test('hands over in order what came before anybody listened, and nothing past the end', async () => {
  const { broker, send, heard, hear } = open()
  send('event', 's', { event: 1 })
  send('event', 's', { event: 2 })
  send('end', 's')
  send('event', 's', { event: 3 })
  await broker.consume('s', hear)
  send('event', 's', { event: 4 })
  expect(heard).toEqual([1, 2])
  expect(vi.getTimerCount()).toBe(0)
})

test('two streams at a time do not mix', async () => {
  const { broker, send, heard, hear } = open()
  const a = broker.consume('a', hear)
  const b = broker.consume('b', event => hear(`b${event}`))
  send('event', 'b', { event: 1 })
  send('event', 'a', { event: 2 })
  const failure = { message: 'Busy.', status: 529, failure: { kind: 'provider_failed' } }
  send('error', 'b', failure)
  send('end', 'a')
  await a
  await expect(b).rejects.toMatchObject({ name: 'ModelStreamError', ...failure })
  expect(heard).toEqual(['b1', 2])
})

test('gives up on a stream that falls silent, counted from its last frame', async () => {
  const { broker, send, heard, hear } = open()
  const stream = broker.consume('s', hear)
  // Attached before the clock moves, so the rejection already has a handler when the timer fires.
  const gaveUp = expect(stream).rejects.toThrow('model stream s went idle')
  vi.advanceTimersByTime(100_000)
  send('event', 's', { event: 1 })
  // One millisecond short of the 180,000 limit. Without the restart at event 1, the stream would
  // have failed 80,000 ms after it.
  vi.advanceTimersByTime(179_999)
  send('event', 's', { event: 2 })
  vi.advanceTimersByTime(180_000)
  await gaveUp
  expect(heard).toEqual([1, 2])
})

test('a cancelled stream ends at once, and its late frames are not kept', async () => {
  const { broker, send, heard, hear } = open()
  const turn = new AbortController()
  const stream = broker.consume('s', hear, { signal: turn.signal })
  turn.abort()
  await expect(stream).rejects.toThrow('model stream s aborted')
  send('error', 's', { message: 'the turn was interrupted' })
  // Aborting marked the id as ended, so the late error starts no unclaimed timer.
  expect(vi.getTimerCount()).toBe(0)

  // Here the frame comes first and the signal is already aborted: the waiting frame is claimed and
  // discarded unheard.
  send('event', 't', { event: 1 })
  await expect(broker.consume('t', hear, { signal: turn.signal })).rejects.toThrow('model stream t aborted')
  expect(heard).toEqual([])
})

test('a failing listener ends its stream with its own failure', async () => {
  const { broker, send } = open()
  const stream = broker.consume('s', () => {
    throw new Error('disk full')
  })
  send('event', 's', { event: 1 })
  await expect(stream).rejects.toThrow('disk full')
})

test('forgets a stream that nobody claims', () => {
  const { broker, send, heard, hear } = open()
  send('event', 's', { event: 1 })
  vi.advanceTimersByTime(60_000)
  send('event', 's', { event: 2 })
  // The expiry marked the id as ended, so event 2 neither waits nor starts another timer.
  expect(vi.getTimerCount()).toBe(0)
  void broker.consume('s', hear)
  expect(heard).toEqual([])
})
