/** "45s", "2m 5s", "1h 3m". Never less than a second. */
export function formatElapsed(ms: number): string {
  const seconds = Math.max(1, Math.round(ms / 1000))
  const minutes = Math.floor(seconds / 60)
  if (minutes === 0) return `${seconds}s`
  if (minutes < 60) return withRest(`${minutes}m`, seconds % 60, 's')
  return withRest(`${Math.floor(minutes / 60)}h`, minutes % 60, 'm')
}

const withRest = (whole: string, rest: number, unit: string) => (rest ? `${whole} ${rest}${unit}` : whole)
