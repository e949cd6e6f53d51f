/*
 * Runs a table of schedules through `nextOccurrence` and compares each result with the expected
 * instant. The zone is fixed to one that changes its clocks, so rows written in local time mean
 * the same on any machine. It has to be set before the test bodies parse those strings.
 */
import { afterAll, expect, test, vi } from 'vitest'
import type { ScheduleShape } from '../../../shared/tasks/tasks.ts'
import { nextOccurrence } from './next-occurrence.ts'

// Its clocks go forward on 8 March 2026 and back on 1 November, both Sundays.
vi.stubEnv('TZ', 'America/New_York')
afterAll(() => vi.unstubAllEnvs())

type Case = [ScheduleShape['schedule'], (number | null)[], string, string | null]

// On 1 November 01:30 comes twice, and an offset says which pass is meant: -04:00 is the first,
// -05:00 the second.
test.each<Case>([
  ['daily', [9, 0], '2026-12-31T10:00', '2027-01-01T09:00'],
  ['daily', [9, 0], '2026-01-31T09:00', '2026-02-01T09:00'],
  ['hourly', [5, 0], '2026-01-31T23:30', '2026-02-01T00:00'],
  ['hourly', [null, 45], '2026-01-31T10:30', '2026-01-31T10:45'],
  ['weekdays', [9, 0], '2026-01-02T10:00', '2026-01-05T09:00'],
  ['weekdays', [9, 0], '2026-01-05T08:00', '2026-01-05T09:00'],
  ['weekly', [18, 30, 0], '2026-01-04T18:00', '2026-01-04T18:30'],
  ['weekly', [18, 30, 0], '2026-01-04T19:00', '2026-01-11T18:30'],
  ['daily', [2, 30], '2026-03-08T01:00', '2026-03-08T03:30'],
  ['daily', [2, 30], '2026-03-08T03:30', '2026-03-09T02:30'],
  ['weekdays', [2, 30], '2026-03-07T12:00', '2026-03-09T02:30'],
  ['daily', [1, 30], '2026-11-01T00:00', '2026-11-01T01:30-04:00'],
  ['daily', [1, 30], '2026-11-01T01:10-05:00', '2026-11-02T01:30'],
  ['hourly', [null, 30], '2026-11-01T01:45-05:00', '2026-11-01T02:30'],
  ['manual', [9, 0], '2026-01-01T00:00', null],
  ['weekly', [9, 0], '2026-01-01T00:00', null],
  ['daily', [null, 0], '2026-01-01T00:00', null],
  ['hourly', [], '2026-01-01T00:00', null],
])('%s at %j: after %s comes %s', (schedule, fields, after, next) => {
  // The order is hour, minute, weekday, and what a row leaves off becomes null. `[9, 0]` has no
  // weekday, so its weekly row expects null.
  const [scheduleHour = null, scheduleMinute = null, scheduleWeekday = null] = fields
  const shape = { schedule, scheduleHour, scheduleMinute, scheduleWeekday }
  expect(nextOccurrence(shape, Date.parse(after))).toBe(next && Date.parse(next))
})
