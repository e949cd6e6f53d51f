/*
 * Drives `watchPower` with fake timers: the clock jumps ahead while its timer stands still, then
 * one tick shows what it makes of the gap.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { watchPower } from './power.ts'

afterEach(() => vi.useRealTimers())

test('a sleep is told at waking with both its times, a busy moment is not', () => {
  vi.useFakeTimers({ now: 1_000_000 })
  const power = watchPower(Date.now)
  const seen: [string, number][] = []
  power.on('suspend', ({ at }) => seen.push(['suspend', at]))
  power.on('resume', ({ at }) => seen.push(['resume', at]))

  const passWhileStopped = (ms: number) => {
    vi.setSystemTime(Date.now() + ms)
    vi.advanceTimersByTime(2000)
  }
  // The tick sees 7000 + 2000 = 9000 ms, which is under the limit of 10,000.
  passWhileStopped(7000)
  expect(seen).toEqual([])

  const asleepAt = Date.now()
  passWhileStopped(3_600_000)
  expect(seen).toEqual([
    ['suspend', asleepAt],
    ['resume', asleepAt + 3_602_000],
  ])
})

test('who sets the clock has not slept', () => {
  vi.useFakeTimers()
  // Runs on the default clock, since `Date.now` would follow `setSystemTime`.
  const power = watchPower()
  const slept = vi.fn()
  power.on('suspend', slept)
  for (const ms of [3_600_000, -7_200_000]) {
    vi.setSystemTime(Date.now() + ms)
    vi.advanceTimersByTime(2000)
  }
  expect(slept).not.toHaveBeenCalled()
})
