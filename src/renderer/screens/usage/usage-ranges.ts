export const USAGE_RANGES = ['1d', '7d', '30d', 'mtd', 'last_month'] as const
export type UsageRange = (typeof USAGE_RANGES)[number]

/** From one local midnight to another. It counts in calendar days: when the clocks change, a day is not 24 hours. */
export function usageRangeBounds(range: UsageRange, now: number): { from: number; to: number } {
  const today = new Date(now)
  const [year, month] = [today.getFullYear(), today.getMonth()]
  const day = (offset: number) => new Date(year, month, today.getDate() + offset).getTime()
  const firstOfMonth = (offset: number) => new Date(year, month + offset, 1).getTime()
  switch (range) {
    case '1d':
      return { from: day(0), to: day(1) }
    case '7d':
      return { from: day(-6), to: day(1) }
    case '30d':
      return { from: day(-29), to: day(1) }
    case 'mtd':
      return { from: firstOfMonth(0), to: day(1) }
    case 'last_month':
      return { from: firstOfMonth(-1), to: firstOfMonth(0) }
  }
}
