/** Rounds down, so that it never claims more than was used. */
export function formatTokens(tokens: number): string {
  if (tokens < 1000) return String(tokens)
  if (tokens < 1_000_000) return `${Math.floor(tokens / 1000)}k`
  return `${(Math.floor(tokens / 100_000) / 10).toFixed(1)}M`
}

/** "2026-03-09" as "Mar 9", or as the person's locale has it. */
export function shortDay(day: string): string {
  const [year, month, date] = day.split('-').map(Number)
  if (!year || !month || !date) return day
  return new Date(year, month - 1, date).toLocaleDateString(undefined, { day: 'numeric', month: 'short' })
}

/** A day on which anything was spent keeps a bar that can be seen. */
export const barPercent = (amount: number, peak: number): number =>
  Math.max(2, Math.round((amount / peak) * 100))
