const DAY_MS = 86_400_000

const midnightOf = (time: number): number => new Date(time).setHours(0, 0, 0, 0)

const DATE = new Intl.DateTimeFormat(undefined, { month: 'short', day: 'numeric' })
const DATE_WITH_YEAR = new Intl.DateTimeFormat(undefined, { month: 'short', day: 'numeric', year: 'numeric' })

function dayLabel(time: number, now: number): string {
  // Rounded, because a day on which the clocks change has 23 or 25 hours.
  const daysAgo = Math.round((midnightOf(now) - midnightOf(time)) / DAY_MS)
  if (daysAgo === 0) return 'Today'
  if (daysAgo === 1) return 'Yesterday'
  const thisYear = new Date(time).getFullYear() === new Date(now).getFullYear()
  return (thisYear ? DATE : DATE_WITH_YEAR).format(time)
}

/** Cuts a list that is in order of time wherever the day changes. */
export function groupByDay<Entry extends { createdAt: number }>(entries: readonly Entry[], now: number) {
  const groups: { label: string; entries: Entry[] }[] = []
  for (const entry of entries) {
    const label = dayLabel(entry.createdAt, now)
    const last = groups.at(-1)
    if (last?.label === label) last.entries.push(entry)
    else groups.push({ label, entries: [entry] })
  }
  return groups
}
