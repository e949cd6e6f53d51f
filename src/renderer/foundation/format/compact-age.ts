/**
 * Shortens an age in milliseconds to its largest whole unit.
 */
const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR
const WEEK = 7 * DAY
const MONTH = 30 * DAY

/**
 * Largest first, because `find` stops at the first match: 8 days read "1w".
 */
const UNITS = [
  { ms: MONTH, suffix: 'mo' },
  { ms: WEEK, suffix: 'w' },
  { ms: DAY, suffix: 'd' },
  { ms: HOUR, suffix: 'h' },
  { ms: MINUTE, suffix: 'm' },
]

export function formatCompactAge(time: number, now: number): string {
  const age = now - time
  const unit = UNITS.find(({ ms }) => age >= ms)
  return unit ? `${Math.floor(age / unit.ms)}${unit.suffix}` : 'now'
}
