import { type PatchHunk, PatchParseError } from './patch-grammar.ts'

/** How lines are compared, from strict to loose. */
const NORMALIZERS = [(line: string) => line, (line: string) => line.trimEnd(), (line: string) => line.trim()]

/**
 * Comparing lines blocks the daemon for all tasks. This limit is about three seconds, far more than a real edit
 * needs.
 */
const MAX_COMPARISONS = 100_000_000

/** Spreading many more lines into one call would overflow the stack. */
const MAX_ARGUMENTS = 10_000

/** Counts comparisons, and throws once they are too many. */
type Spend = (comparisons: number) => void

function comparisonBudget(): Spend {
  let left = MAX_COMPARISONS
  return comparisons => {
    left -= comparisons
    if (left < 0)
      throw new PatchParseError('the patch has too many hunks for a file of this length; split it up')
  }
}

/** Where the lines occur. A comparison that finds two places ends the search: a looser one would find more. */
function seekSequence(haystack: readonly string[], needle: readonly string[], spend: Spend): number {
  if (needle.length === 0) return 0
  for (const normalize of NORMALIZERS) {
    const wanted = needle.map(normalize)
    const lines = haystack.map(normalize)
    const index = indexOfLines(lines, wanted, 0, spend)
    if (index === -1) continue
    if (indexOfLines(lines, wanted, index + 1, spend) === -1) return index
    throw new PatchParseError(
      'the context for one hunk appears more than once in the file; include more surrounding lines',
    )
  }
  throw new PatchParseError(
    'could not find the context for one hunk in the file; it may already have changed',
  )
}

function indexOfLines(
  lines: readonly string[],
  wanted: readonly string[],
  from: number,
  spend: Spend,
): number {
  for (let start = from; start + wanted.length <= lines.length; start++) {
    let equal = 0
    while (equal < wanted.length && lines[start + equal] === wanted[equal]) equal++
    if (equal === wanted.length) return start
    spend(equal + 1)
  }
  return -1
}

/** Applies the hunks one after another, each to what those before it left. */
export function applyHunks(fileLines: readonly string[], hunks: readonly PatchHunk[]): readonly string[] {
  const spend = comparisonBudget()
  // Changed in place: a new copy of a long file for each hunk takes many times as long as the comparing.
  const lines = [...fileLines]
  for (const hunk of hunks) {
    // Each hunk may move all lines, which counts against the limit too.
    spend(lines.length)
    const needle = hunk.lines.filter(({ op }) => op !== '+').map(({ text }) => text)
    const replacement = hunk.lines.filter(({ op }) => op !== '-').map(({ text }) => text)
    const place = seekSequence(lines, needle, spend)
    lines.splice(place, needle.length)
    for (let at = 0; at < replacement.length; at += MAX_ARGUMENTS) {
      lines.splice(place + at, 0, ...replacement.slice(at, at + MAX_ARGUMENTS))
    }
  }
  return lines
}
