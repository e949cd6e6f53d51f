/*
 * Drives the time-out with fake timers and a clock that can jump ahead of them, as after a sleep.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { awakeTimeout } from './awake-timeout.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('a time-out fires after its time awake, and not at once when a sleep has made it overdue', () => {
  let slept = 0
  const onTimeout = vi.fn()
  const timeout = awakeTimeout(60_000, onTimeout, () => Date.now() + slept)
  vi.advanceTimersByTime(50_000)
  // Ten of twelve steps are done; the one spanning this jump does not count, so three more must
  // pass: 15 seconds, not 10.
  slept = 3_600_000
  vi.advanceTimersByTime(14_999)
  expect(onTimeout).not.toHaveBeenCalled()
  vi.advanceTimersByTime(1)
  expect(onTimeout).toHaveBeenCalledOnce()

  timeout.restart()
  vi.advanceTimersByTime(59_999)
  timeout.cancel()
  vi.advanceTimersByTime(60_000)
  expect(onTimeout).toHaveBeenCalledOnce()
})
