/*
 * Pins how date texts become instants: with an offset, in a named zone, in the machine's zone, and
 * not at all.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { parseInstant, utcText } from './instant.ts'

test.each([
  ['2026-03-07', undefined, '2026-03-07T00:00:00.000Z'],
  ['2026-03-07T09:00', undefined, '2026-03-07T00:00:00.000Z'],
  ['2026-03-07T09:00:00.5+02:00', 'America/New_York', '2026-03-07T07:00:00.500Z'],
  ['2026-03-07 09:00-0330', undefined, '2026-03-07T12:30:00.000Z'],
  ['2028-02-29T09:00Z', undefined, '2028-02-29T09:00:00.000Z'],
  ['2026-03-07', 'America/New_York', '2026-03-07T05:00:00.000Z'],
  ['2026-03-08T09:00', 'America/New_York', '2026-03-08T13:00:00.000Z'],
  // The hour that the clocks skip, and the one that they show twice.
  ['2026-03-08T02:30', 'America/New_York', '2026-03-08T07:30:00.000Z'],
  ['2026-11-01T01:30', 'America/New_York', '2026-11-01T05:30:00.000Z'],
  ['2026-01-01T12:00', 'UTC', '2026-01-01T12:00:00.000Z'],
])('%s in %s, on a machine in Tokyo', (value, timeZone, utc) => {
  // Tokyo is nine hours ahead of UTC all year, so 09:00 without offset or zone must give midnight
  // UTC. A bare date must ignore this setting.
  vi.stubEnv('TZ', 'Asia/Tokyo')
  onTestFinished(() => void vi.unstubAllEnvs())
  expect(utcText(value, timeZone)).toBe(utc)
})

// The shape alone does not decide: 29 February fails because 2026 is no leap year, and +25:00
// because no such offset parses.
test.each([
  '2026-02-30',
  '2026-02-29T10:00Z',
  '2026-13-01',
  '2026-03-07T25:00',
  '2026-03-07T09:00+25:00',
  'next week 1',
])('%s is no instant', value => expect(parseInstant(value)).toBeNaN())
