/*
 * Fixes the clock and the time zone to check the date line that turnContext writes.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { turnContext } from './turn-context.ts'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
})

test.each([
  ['America/New_York', '2026-01-05T20:00'],
  ['Asia/Tokyo', '2026-01-05T08:00'],
])("in %s a task is told the person's own time and time zone", (zone, time) => {
  vi.stubEnv('TZ', zone)
  // The time has no offset, so it is read in the zone stubbed above.
  vi.useFakeTimers({ now: new Date(time) })
  expect(turnContext(null).environment).toContain(`\nDate: ${time.replace('T', ' ')} (${zone})`)
})
