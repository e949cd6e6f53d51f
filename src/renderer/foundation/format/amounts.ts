/**
 * Turns bytes, millionths of a dollar and counts into short text for display.
 */
export function formatBytes(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`
  const units = ['KB', 'MB', 'GB']
  let size = bytes / 1024
  // The last unit is never dropped, so 2 ** 41 reads "2048 GB".
  while (size >= 1024 && units.length > 1) {
    size /= 1024
    units.shift()
  }
  return `${size < 10 ? size.toFixed(1) : Math.round(size)} ${units[0]}`
}

/**
 * 1_234_567 reads "$1.23".
 */
export const formatMicroUsd = (microUsd: number): string => `$${(microUsd / 1_000_000).toFixed(2)}`

/** "1 file", "0 files". */
export const formatCount = (count: number, noun: string): string =>
  `${count} ${noun}${count === 1 ? '' : 's'}`
