/*
 * Checks the line that describes a saved task, the patch for a new rhythm and the minutes on
 * offer. Expected times are formatted by the same locale calls as the code under test, so the
 * cases hold in any locale. A fixed `NOW` decides what counts as today.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { SavedTaskSummary } from '../../../../shared/tasks/tasks.ts'
import { minuteChoices, repeatPatch } from './schedule-choices.ts'
import { describe } from './schedule-words.ts'

/**
 * Months count from 0, so this is Wednesday 4 March 2026, 8:00 local time.
 */
const NOW = new Date(2026, 2, 4, 8).getTime()
/**
 * An enabled daily task without a time or folder. Each case overrides only the fields it is about.
 */
const task = (fields: Partial<SavedTaskSummary>): SavedTaskSummary => ({
  id: 'a',
  title: 'Memo',
  instruction: 'Write it.',
  workspacePath: null,
  webEnabled: true,
  state: 'enabled',
  schedule: 'daily',
  scheduleHour: null,
  scheduleMinute: null,
  scheduleWeekday: null,
  nextRunAt: null,
  sourceConversationId: null,
  lastFailure: null,
  lastRunAt: null,
  ...fields,
})

// Puts `TZ` back, so that a stubbed zone does not leak into later tests.
afterEach(() => void vi.unstubAllEnvs())

// Times are in the machine's locale.
const time = (hour: number, minute: number) =>
  new Date(2026, 0, 1, hour, minute).toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' })
/**
 * The Sunday after `NOW`, at midnight. It is another day, so its weekday is expected before the
 * time.
 */
const SUNDAY = new Date(2026, 2, 8)
const sunday = SUNDAY.toLocaleDateString(undefined, { weekday: 'short' })

// The first two cases also cover folder names: a trailing slash is ignored, and "/" has no named
// part and stands for itself. In the hourly case 300,000 ms after 8:00 is 8:05 on the same day, so
// no weekday appears.
test.each<[Partial<SavedTaskSummary>, string]>([
  [{ schedule: 'manual', state: 'paused', workspacePath: '/home/ada/shop/' }, 'Run when you want it · shop'],
  [{ state: 'paused', workspacePath: '/' }, 'Paused · /'],
  [{ schedule: 'weekdays', scheduleMinute: 5 }, 'Weekdays at an unset time'],
  [{ schedule: 'weekly' }, 'Every Monday at an unset time'],
  [
    { schedule: 'hourly', scheduleMinute: 5, nextRunAt: NOW + 300_000 },
    `Every hour at :05 · next ${time(8, 5)}`,
  ],
  [
    {
      schedule: 'weekly',
      scheduleWeekday: 0,
      scheduleHour: 0,
      scheduleMinute: 0,
      nextRunAt: SUNDAY.getTime(),
    },
    `Every Sunday at ${time(0, 0)} · next ${sunday} ${time(0, 0)}`,
  ],
])('%j reads "%s"', (fields, line) => {
  expect(describe(task(fields), NOW)).toBe(line)
})

// `time` runs after the stub, so both sides use the new zone. A formatter made before it could
// still answer in the old one.
test.each(['America/New_York', 'Asia/Tokyo'])('nine stays nine after a flight to %s', zone => {
  vi.stubEnv('TZ', zone)
  const nine = { scheduleHour: 9, scheduleMinute: 0 }
  expect(describe(task(nine), NOW)).toBe(`Every day at ${time(9, 0)}`)
})

// Null clears a field, while undefined means that the patch leaves it alone. The hour 0 and
// weekday 0 cases guard against fallbacks that mistake zero for a missing value.
test.each([
  [{ scheduleMinute: 10 }, 'daily', [9, 10, null]],
  [{ scheduleHour: 0 }, 'weekly', [0, 0, 1]],
  [{ scheduleHour: 7, scheduleWeekday: 0 }, 'weekly', [7, 0, 0]],
  [{ scheduleHour: 7, scheduleWeekday: 3 }, 'hourly', [null, 0, null]],
  [{ scheduleHour: 7 }, 'manual', [undefined, undefined, undefined]],
] as const)('%j made %s gets the hour, minute and weekday %j', (fields, schedule, expected) => {
  const patch = repeatPatch(task(fields), schedule)
  expect([patch.scheduleHour, patch.scheduleMinute, patch.scheduleWeekday]).toEqual(expected)
})

// 5 must come before 15, which a sort by text would get wrong, and 30 must not appear twice.
test('a stored minute between the quarters is offered in its place', () => {
  expect(minuteChoices(5)).toEqual([0, 5, 15, 30, 45])
  expect(minuteChoices(30)).toEqual([0, 15, 30, 45])
})
