/*
 * Checks the local midnights that bound each usage range, the rounding of token counts and the
 * least height of a bar.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { barPercent, formatTokens } from './usage-figures.ts'
import { usageRangeBounds } from './usage-ranges.ts'

// Puts the time zone back, so that the stub does not reach the tests that follow.
afterEach(() => void vi.unstubAllEnvs())

// In this zone 25 October 2026 has 25 hours.
test.each([
  ['1d', '2026-10-25', '2026-10-25', '2026-10-26'],
  ['7d', '2026-10-27', '2026-10-21', '2026-10-28'],
  ['30d', '2026-01-05', '2025-12-07', '2026-01-06'],
  ['mtd', '2026-03-01', '2026-03-01', '2026-03-02'],
  ['last_month', '2026-01-31', '2025-12-01', '2026-01-01'],
] as const)('%s on %s runs from %s up to %s', (range, today, from, to) => {
  // Has to come before the dates are parsed: a date and time without an offset is read in the
  // local zone.
  vi.stubEnv('TZ', 'Europe/Berlin')
  expect(usageRangeBounds(range, Date.parse(`${today}T15:00`))).toEqual({
    from: Date.parse(`${from}T00:00`),
    to: Date.parse(`${to}T00:00`),
  })
})

test('token counts are rounded down', () => {
  const counts = [999, 1000, 999_999, 1_000_000, 1_299_999]
  expect(counts.map(formatTokens)).toEqual(['999', '1k', '999k', '1.0M', '1.2M'])
})

test('the cheapest day keeps a bar', () => {
  expect([1, 505, 1000].map(amount => barPercent(amount, 1000))).toEqual([2, 51, 100])
})
