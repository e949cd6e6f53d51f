import { hash } from 'node:crypto'
import type { DiffStat } from '../../shared/daemon/thread-items.ts'
import { CHANGED_LINE_MARK, isFileHeader } from '../../shared/patch-preview.ts'
import type { HunkLine, PatchOperation } from './patch-grammar.ts'

const MOST_PREVIEWED_LINES = 400

/**
 * What the person is shown of a patch. It is made of the patch's text alone, so that it is the same whenever it is
 * made: the approval is bound to it.
 */
export const renderPreview = (operations: readonly PatchOperation[]): string =>
  operations.flatMap(previewLines).join('\n')

function previewLines(operation: PatchOperation): string[] {
  switch (operation.kind) {
    case 'add': {
      const lines = operation.content.split('\n')
      const body = marked(lines.slice(0, MOST_PREVIEWED_LINES).map(line => `+${line}`))
      return [`+++ ${operation.path} (new file)`, ...body, ...remainder(lines.slice(MOST_PREVIEWED_LINES))]
    }
    case 'delete':
      return [`--- ${operation.path} (deleted)`]
    case 'update': {
      const { path, moveTo, hunks } = operation
      return [
        moveTo === undefined ? `--- ${path}` : `--- ${path} -> ${moveTo}`,
        ...hunks.flatMap(({ header, lines }) => [
          `@@ ${header}`.trimEnd(),
          ...marked(lines.map(({ op, text }) => op + text)),
        ]),
      ]
    }
  }
}

/** Unmarked, a line such as "++ b (new file)" or "-- b" would pass off what follows as the content of another file. */
const marked = (lines: readonly string[]): string[] =>
  lines.map((line, at) => (isFileHeader(line, lines[at + 1] ?? '@@') ? line + CHANGED_LINE_MARK : line))

/**
 * Stands for the lines that the preview leaves out, by their number and hash. An approval is bound to the preview, so
 * two files that differ only in the hidden part must get different previews.
 */
function remainder(lines: readonly string[]): string[] {
  const text = lines.join('\n')
  if (text === '') return []
  return [`… ${lines.length - 1} more lines, with the SHA-256 ${hash('sha256', text)}`]
}

export function diffStatOf(operations: readonly PatchOperation[]): DiffStat {
  const stat: DiffStat = { added: 0, removed: 0 }
  for (const operation of operations) {
    if (operation.kind === 'add') {
      // Every added line ends with a line feed.
      stat.added += operation.content.split('\n').length - 1
    } else if (operation.kind === 'delete') {
      stat.removed += 1
    } else {
      const lines = operation.hunks.flatMap(hunk => hunk.lines)
      const count = (wanted: HunkLine['op']) => lines.filter(({ op }) => op === wanted).length
      stat.added += count('+')
      stat.removed += count('-')
    }
  }
  return stat
}
