import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ModelStreamBroker, ModelStreamError } from './stream-broker.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function open() {
  const broker = new ModelStreamBroker()
  const heard: unknown[] = []
  return { broker, heard, hear: (event: unknown) => void heard.push(event) }
}

test('hands over in order what came before anybody listened, and nothing past the end', async () => {
  const { broker, heard, hear } = open()
  broker.dispatchEvent('s', 1)
  broker.dispatchEvent('s', 2)
  broker.dispatchEnd('s')
  broker.dispatchEvent('s', 3)
  await broker.consume('s', hear)
  broker.dispatchEvent('s', 4)
  expect(heard).toEqual([1, 2])
  expect(vi.getTimerCount()).toBe(0)
})

test('two streams at a time do not mix', async () => {
  const { broker, heard, hear } = open()
  const a = broker.consume('a', hear)
  const b = broker.consume('b', event => hear(`b${event}`))
  broker.dispatchEvent('b', 1)
  broker.dispatchEvent('a', 2)
  broker.dispatchError('b', 'Busy.', 529)
  broker.dispatchEnd('a')
  await a
  await expect(b).rejects.toThrow(new ModelStreamError('Busy.', 529))
  await expect(b).rejects.toMatchObject({ name: 'ModelStreamError', status: 529 })
  expect(heard).toEqual(['b1', 2])
})

test('gives up on a stream that falls silent, counted from its last frame', async () => {
  const { broker, heard, hear } = open()
  const stream = broker.consume('s', hear)
  const gaveUp = expect(stream).rejects.toThrow('model stream s went idle')
  vi.advanceTimersByTime(100_000)
  broker.dispatchEvent('s', 1)
  vi.advanceTimersByTime(179_999)
  broker.dispatchEvent('s', 2)
  vi.advanceTimersByTime(180_000)
  await gaveUp
  expect(heard).toEqual([1, 2])
})

test('a cancelled stream ends at once, and its late frames are not kept', async () => {
  const { broker, heard, hear } = open()
  const turn = new AbortController()
  const stream = broker.consume('s', hear, { signal: turn.signal })
  turn.abort()
  await expect(stream).rejects.toThrow('model stream s aborted')
  broker.dispatchError('s', 'the turn was interrupted')
  expect(vi.getTimerCount()).toBe(0)

  broker.dispatchEvent('t', 1)
  await expect(broker.consume('t', hear, { signal: turn.signal })).rejects.toThrow('model stream t aborted')
  expect(heard).toEqual([])
})

test('a failing listener ends its stream with its own failure', async () => {
  const { broker } = open()
  const stream = broker.consume('s', () => {
    throw new Error('disk full')
  })
  broker.dispatchEvent('s', 1)
  await expect(stream).rejects.toThrow('disk full')
})

test('forgets a stream that nobody claims', () => {
  const { broker, heard, hear } = open()
  broker.dispatchEvent('s', 1)
  vi.advanceTimersByTime(60_000)
  broker.dispatchEvent('s', 2)
  expect(vi.getTimerCount()).toBe(0)
  void broker.consume('s', hear)
  expect(heard).toEqual([])
})
