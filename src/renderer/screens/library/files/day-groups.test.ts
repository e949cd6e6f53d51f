/*
 * Checks the day labels at their edges: both ends of yesterday, the turn of the year and a change
 * of clocks.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { groupByDay } from './day-groups.ts'

afterEach(() => void vi.unstubAllEnvs())

/**
 * A date-time without an offset is read as local time, so the cases hold in any time zone.
 */
const at = (local: string) => new Date(local).getTime()

test('files are grouped by calendar day, and only other years are named', () => {
  const times = [
    '2026-01-03T00:00',
    '2026-01-02T23:59',
    '2026-01-02T00:00',
    '2026-01-01T12:00',
    '2025-12-31T12:00',
  ]
  const groups = groupByDay(
    times.map(time => ({ createdAt: at(time) })),
    at('2026-01-03T00:01'),
  )
  expect(groups.map(({ label, entries }) => [label, entries.length])).toEqual([
    ['Today', 1],
    ['Yesterday', 2],
    [expect.not.stringContaining('2026'), 1],
    [expect.stringContaining('2025'), 1],
  ])
})

test('a day of 23 hours is yesterday too', () => {
  vi.stubEnv('TZ', 'Europe/Berlin')
  // The two midnights are 23 hours apart: 23 / 24 is about 0.96, which rounds to 1.
  const [group] = groupByDay([{ createdAt: at('2026-03-29T12:00') }], at('2026-03-30T12:00'))
  expect(group?.label).toBe('Yesterday')
})
