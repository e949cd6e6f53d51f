import { hash } from 'node:crypto'
import { ADDED_LINE_MARK, type DiffStat } from '../../shared/daemon/thread-items.ts'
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
      const body = lines.slice(0, MOST_PREVIEWED_LINES).map(line => changedLine('+', line))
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
          ...lines.map(({ op, text }) => changedLine(op, text)),
        ]),
      ]
    }
  }
}

/** Unmarked, an added line such as "++ b (new file)" would pass off what follows as the content of another file. */
const changedLine = (op: HunkLine['op'], text: string): string =>
  op === '+' && text.startsWith('++ ') ? `+${text}${ADDED_LINE_MARK}` : op + text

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
