import { text } from './fields.ts'

export const DAY_MS = 86_400_000

const ISO_8601 = /^(\d{4}-\d\d-\d\d)(?:[T ](\d\d:\d\d(?::\d\d(?:\.\d+)?)?)(Z|[+-]\d\d(?::?\d\d)?)?)?$/i

/** For the descriptions of operations that take dates: to a model, a day is a date without a time. */
export const DATES_NEED_A_TIME =
  'Dates need a time: 2026-01-05T00:00 is midnight for the person, 2026-01-05 only in UTC.'

/** A text that `parseInstant` can read. */
export const instant = (refusal = 'Expected an ISO 8601 date-time.') =>
  text(10, 40).refine(value => !Number.isNaN(parseInstant(value)), { error: refusal, abort: true })

/**
 * The milliseconds of an ISO 8601 date or date-time; NaN for any other text and for a day that does not exist.
 * Without an offset it is read in `timeZone`. Without either, a date is midnight UTC and a time is this machine's.
 */
export function parseInstant(value: string, timeZone?: string): number {
  const [, day, time, offset] = ISO_8601.exec(value) ?? []
  // The engine's parser turns 30 February into 2 March.
  if (!day || !new Date(day).toJSON()?.startsWith(day)) return Number.NaN
  const wallClock = Date.parse(`${day}T${time ?? '00:00'}Z`)
  if (offset || Number.isNaN(wallClock)) return wallClock - offsetMs(offset ?? 'Z')
  return time || timeZone ? inZone(wallClock, timeZone) : wallClock
}

/** The same instant as the services and scripts take it: "2026-03-07T09:00:00.000Z". */
export const utcText = (value: string, timeZone?: string): string =>
  new Date(parseInstant(value, timeZone)).toISOString()

export function isTimeZone(timeZone: string): boolean {
  try {
    return Boolean(new Intl.DateTimeFormat('en', { timeZone }))
  } catch {
    return false
  }
}

/** When the zone's clocks show this time. Of an hour that comes twice, the first; in one that is skipped, an hour on. */
function inZone(wallClock: number, timeZone: string | undefined): number {
  const format = new Intl.DateTimeFormat('en', { timeZone, timeZoneName: 'longOffset' })
  const offsetAt = (time: number) => offsetMs(format.format(time).split('GMT')[1] || 'Z')
  const before = offsetAt(wallClock - DAY_MS)
  const after = offsetAt(wallClock + DAY_MS)
  return wallClock - ([before, after].find(offset => offsetAt(wallClock - offset) === offset) ?? before)
}

/** Of "Z", "+02", "+0200" or "+02:00"; NaN for one that no clock has. */
function offsetMs(offset: string): number {
  const [, hours, minutes = '00'] = /^([+-]\d\d):?(\d\d)?/.exec(offset) ?? []
  return hours ? -Date.parse(`1970-01-01T00:00${hours}:${minutes}`) : 0
}
