/**
 * Gives a mission's time limits in milliseconds and its spending limits in millionths of a dollar:
 * 5 dollars are 5,000,000.
 */
const MINUTE_MS = 60_000
const DOLLAR = 1_000_000

export const MISSION_TIME_CHOICES_MS: readonly number[] = [15, 30, 45, 60].map(minutes => minutes * MINUTE_MS)
export const MISSION_SUGGESTED_TIME_MS = 30 * MINUTE_MS

export const MISSION_SPEND_CHOICES_MICRO_USD: readonly number[] = [5, 10, 20].map(dollars => dollars * DOLLAR)
export const MISSION_SUGGESTED_SPEND_MICRO_USD = 5 * DOLLAR
