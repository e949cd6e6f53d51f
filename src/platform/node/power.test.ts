import { afterEach, expect, test, vi } from 'vitest'
import { watchPower } from './power.ts'

afterEach(() => vi.useRealTimers())

test('a sleep is told at waking with both its times, a busy moment and a clock set back are not', () => {
  vi.useFakeTimers({ now: 1_000_000 })
  const power = watchPower()
  const seen: [string, number][] = []
  power.on('suspend', ({ at }) => seen.push(['suspend', at]))
  power.on('resume', ({ at }) => seen.push(['resume', at]))

  const passWhileStopped = (ms: number) => {
    vi.setSystemTime(Date.now() + ms)
    vi.advanceTimersByTime(2000)
  }
  passWhileStopped(7000)
  passWhileStopped(-60_000)
  expect(seen).toEqual([])

  const asleepAt = Date.now()
  passWhileStopped(3_600_000)
  expect(seen).toEqual([
    ['suspend', asleepAt],
    ['resume', asleepAt + 3_602_000],
  ])
})
