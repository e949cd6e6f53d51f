import { isFileHeader } from '../../../shared/patch-preview.ts'

export interface PatchRow {
  kind: 'file' | 'hunk' | 'add' | 'del' | 'ctx'
  /** The whole line, its marker included. */
  text: string
  lineNumber?: number
}

const HUNK_RANGE = /^@@ -(\d+)(?:,\d+)? \+(\d+)(?:,\d+)? @@/

/** Reads a unified diff. The agent's hunk headers seldom name lines, and rows get no number until one does. */
export function parsePatch(patch: string): PatchRow[] {
  const lines = patch.split('\n')
  if (lines.at(-1) === '') lines.pop()
  let next: { old: number; new: number } | undefined
  return lines.map((text, index): PatchRow => {
    if (text.startsWith('@@')) {
      const range = HUNK_RANGE.exec(text)
      if (range) next = { old: Number(range[1]), new: Number(range[2]) }
      return { kind: 'hunk', text }
    }
    if (isFileHeader(text, lines[index + 1])) return { kind: 'file', text }
    if (text.startsWith('+')) return { kind: 'add', text, lineNumber: next && next.new++ }
    if (text.startsWith('-')) return { kind: 'del', text, lineNumber: next && next.old++ }
    if (next) next.old++
    return { kind: 'ctx', text, lineNumber: next && next.new++ }
  })
}
