import type { Root } from 'mdast'
import { visit } from 'unist-util-visit'
import { CODE } from './source/code-patterns.ts'

/**
 * A bar ends a cell even within code, as in "`string | null`", and a row loses the cells that its table has no column
 * for. This returns the source with the bars escaped within the code of such rows.
 */
export function escapeBarsInCode(source: string, tree: Root): string {
  const lines = source.split('\n')
  visit(tree, 'table', ({ align, children: rows }) => {
    for (const { children: cells, position } of rows) {
      const row = (position?.start.line ?? 0) - 1
      if (cells.length > (align?.length ?? 0)) lines[row] = lines[row]?.replace(CODE, escapeBars) ?? ''
    }
  })
  return lines.join('\n')
}

/** What is escaped already stays as it is. */
const escapeBars = (code: string) => code.replace(/\\[\\|]|\|/g, mark => mark.padStart(2, '\\'))
