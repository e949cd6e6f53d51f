import { serialize } from 'superjson'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ClientMessage, ServerAnswer, ServerMessage } from '../../../shared/ipc/procedure-messages.ts'
import { CALL_PATH_TIMEOUT_MS, mutatePath, queryPath, subscribePath } from './calls.ts'
import { followPath } from './follow-path.ts'

let sent: ClientMessage[]
let listeners: Set<(message: ServerMessage) => void>
beforeEach(() => {
  sent = []
  listeners = new Set()
  vi.stubGlobal('api', {
    procedures: {
      // `push` returns the new length, so this is always true.
      send: (message: ClientMessage) => sent.push(message) > 0,
      onMessage(listener: (message: ServerMessage) => void) {
        listeners.add(listener)
        return () => listeners.delete(listener)
      },
    },
  })
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

/** Answers the operation that was sent last, or the one before it. */
const answer = (reply: ServerAnswer, { earlier = 0 } = {}) => {
  // Counts back from the end: `earlier: 1` reads `sent.at(-2)`, the operation before the last.
  const id = sent.at(-1 - earlier)?.id ?? 0
  // Goes through a copy, because a listener may remove itself while it is being called.
  for (const listener of [...listeners]) listener({ id, ...reply })
}
const data = (value: unknown): ServerAnswer => ({ kind: 'data', data: serialize(value) })

test('two calls of one procedure are answered apart, with values of every kind', async () => {
  const [first, second] = [queryPath('system.info'), queryPath('system.info')]
  expect(sent[1]).toMatchObject({ kind: 'op', type: 'query', path: 'system.info', input: null })
  // The second call is answered first, so the results match only if replies are told apart by id
  // and not by order.
  answer(data(new Date(5)))
  answer(data(new Map([['x', 1]])), { earlier: 1 })
  expect(await Promise.all([first, second])).toEqual([new Map([['x', 1]]), new Date(5)])
  expect(listeners.size).toBe(0)
})

test('a call that brings no value fails with a sentence for the person', async () => {
  vi.useFakeTimers()
  const refused = queryPath('system.info')
  const error = {
    message: 'No.',
    code: 1,
    data: { code: 'CONFLICT', httpStatus: 409, telemetryErrorId: 'e' },
  }
  answer({ kind: 'error', error })
  await expect(refused).rejects.toMatchObject({ message: 'No.', data: { code: 'CONFLICT' } })

  const cancelled = queryPath('system.info')
  answer({ kind: 'complete' })
  await expect(cancelled).rejects.toThrow('The request was cancelled before it finished. Try again.')

  const unanswered = queryPath('system.info')
  // Moves the clock exactly to the limit, which is enough for the timer to fire.
  vi.advanceTimersByTime(CALL_PATH_TIMEOUT_MS)
  await expect(unanswered).rejects.toThrow(
    'The main process did not answer system.info within 120 seconds. Try again.',
  )
  // A refusal, a cancellation and a timeout must each have removed their listener.
  expect(listeners.size).toBe(0)

  vi.stubGlobal('api', undefined)
  await expect(queryPath('system.info')).rejects.toThrow('The desktop bridge is unavailable')
})

test('a call that waits for the person does not time out', async () => {
  vi.useFakeTimers()
  const chosen = mutatePath('system.chooseWorkspace')
  // Twenty minutes pass, yet the answer is still accepted.
  vi.advanceTimersByTime(10 * CALL_PATH_TIMEOUT_MS)
  answer(data(null))
  expect(await chosen).toBeNull()
})

test('a subscription that ends is opened again ever later, until a value comes', () => {
  vi.useFakeTimers()
  const stop = followPath('approvals.pending', undefined, { next() {} })
  const waitAfterEnd = () => {
    const before = Date.now()
    answer({ kind: 'complete' })
    // Runs the timer that reopens the subscription, so the next `answer` goes to a new operation.
    vi.advanceTimersToNextTimer()
    return (Date.now() - before) / 1000
  }
  // The sixth wait would be 32 seconds but is capped at 30.
  expect(Array.from({ length: 7 }, waitAfterEnd)).toEqual([1, 2, 4, 8, 16, 30, 30])
  answer(data([]))
  // The value has set the count of attempts back to 0, so the wait is one second again.
  expect(waitAfterEnd()).toBe(1)
  // Leaves a reopening pending, which `stop` must clear.
  answer({ kind: 'complete' })
  stop()
  expect(vi.getTimerCount()).toBe(0)
})

test('a subscription is cancelled once, and only while it lives', () => {
  const heard: unknown[] = []
  const observer = { next: (value: unknown) => heard.push(value), complete: () => heard.push('end') }
  const stop = subscribePath('updates.watch', undefined, observer)
  answer({ kind: 'started' })
  answer(data(1))
  stop()
  stop()
  expect(sent.map(({ kind }) => kind)).toEqual(['op', 'abort'])
  // Comes after the stop, so 2 must be missing from what was heard.
  answer(data(2))

  const stopEnded = subscribePath('updates.watch', undefined, observer)
  answer({ kind: 'complete' })
  // The stream has already ended, so no second abort may be sent.
  stopEnded()
  expect(sent.map(({ kind }) => kind)).toEqual(['op', 'abort', 'op'])
  expect(heard).toEqual([1, 'end'])
  expect(listeners.size).toBe(0)
})
