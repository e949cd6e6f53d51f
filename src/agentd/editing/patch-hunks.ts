import { type PatchHunk, PatchParseError } from './patch-grammar.ts'

type SeekResult =
  | { found: true; index: number; fuzz: keyof typeof NORMALIZERS }
  | { found: false; reason: 'ambiguous' | 'not-found' }

/** How lines are compared, from strict to loose. */
const NORMALIZERS = {
  exact: (line: string) => line,
  'trailing-space': (line: string) => line.trimEnd(),
  trimmed: (line: string) => line.trim(),
}

/** Where the lines occur. A comparison that finds two places ends the search: a looser one would find more. */
function seekSequence(haystack: readonly string[], needle: readonly string[]): SeekResult {
  if (needle.length === 0) return { found: true, index: 0, fuzz: 'exact' }
  for (const [fuzz, normalize] of Object.entries(NORMALIZERS)) {
    const wanted = needle.map(normalize)
    const lines = haystack.map(normalize)
    const index = indexOfLines(lines, wanted, 0)
    if (index === -1) continue
    if (indexOfLines(lines, wanted, index + 1) !== -1) return { found: false, reason: 'ambiguous' }
    return { found: true, index, fuzz: fuzz as keyof typeof NORMALIZERS }
  }
  return { found: false, reason: 'not-found' }
}

function indexOfLines(lines: readonly string[], wanted: readonly string[], from: number): number {
  for (let start = from; start + wanted.length <= lines.length; start++) {
    if (wanted.every((line, at) => lines[start + at] === line)) return start
  }
  return -1
}

/** Applies the hunks one after another, each to what those before it left. */
export function applyHunks(fileLines: readonly string[], hunks: readonly PatchHunk[]): string[] {
  return hunks.reduce<string[]>(
    (lines, hunk) => {
      const needle = hunk.lines.filter(({ op }) => op !== '+').map(({ text }) => text)
      const replacement = hunk.lines.filter(({ op }) => op !== '-').map(({ text }) => text)
      const place = seekSequence(lines, needle)
      if (!place.found) throw new PatchParseError(REASONS[place.reason])
      return [...lines.slice(0, place.index), ...replacement, ...lines.slice(place.index + needle.length)]
    },
    [...fileLines],
  )
}

const REASONS = {
  ambiguous: 'the context for one hunk appears more than once in the file; include more surrounding lines',
  'not-found': 'could not find the context for one hunk in the file; it may already have changed',
}
