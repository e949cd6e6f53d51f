/*
 * Checks an unknown value as a Word document and counts its characters. The title and the other
 * document fields come first, then the blocks in order, each judged by its `type`. The first
 * breach ends the check through `invalid`, so a returned number means that everything passed.
 */
import { invalid } from '../office-error.ts'
import {
  type Fields,
  list,
  optionalChoice,
  optionalText,
  possiblyEmptyText,
  record,
  requiredText,
  sumOf,
} from './field-rules.ts'

/** Returns the number of characters in the document, as the checks of its blocks do for theirs. */
export function checkWordDocument(spec: Fields): number {
  const title = requiredText(spec.title, 'Word title', 500)
  const subtitle = optionalText(spec.subtitle, 'Word subtitle', 1000)
  optionalText(spec.author, 'Word author', 200)
  optionalText(spec.fileName, 'Word file name', 200)
  // No blocks at all is allowed, which leaves a document of just its title.
  const blocks = list(spec.blocks, 0, 250, 'Word documents support up to 250 content blocks.')
  return title.length + subtitle.length + sumOf(blocks, checkBlock)
}

function checkBlock(value: unknown): number {
  const block = record(value, 'Every Word block must be an object.')
  switch (block.type) {
    case 'heading': {
      const text = requiredText(block.text, 'Word heading', 2000)
      // A missing level passes. The call is made for its refusal, and its result is not needed.
      optionalChoice(block.level, [1, 2, 3], 'Word heading level must be 1, 2, or 3.')
      return text.length
    }
    case 'paragraph':
      // The text may be empty but not missing: '' counts 0, while a paragraph without `text` is
      // refused.
      return possiblyEmptyText(block.text, 'Word paragraph', 20_000).length
    case 'bullets':
    case 'numbered': {
      const items = list(block.items, 1, 100, 'Word lists must contain between 1 and 100 items.')
      return sumOf(items, item => requiredText(item, 'Word list item', 2000).length)
    }
    case 'table':
      return checkTable(block)
    case 'pageBreak':
      return 0
    default:
      return invalid('Word block type is not supported.')
  }
}

function checkTable(table: Fields): number {
  const headers = list(table.headers, 1, 8, 'Word tables must contain between 1 and 8 columns.')
  const rows = list(table.rows, 0, 200, 'Word tables support up to 200 rows.')
  const checkRow = (row: unknown) => {
    // The headers set the width, so with two headers a row of one cell is refused.
    const cells = list(
      row,
      headers.length,
      headers.length,
      'Every Word table row must match the header column count.',
    )
    // An undefined cell counts as empty text, but it must still be there to fill its column.
    return sumOf(cells, cell => optionalText(cell, 'Word table cell', 5000).length)
  }
  return (
    sumOf(headers, header => possiblyEmptyText(header, 'Word table header', 1000).length) +
    sumOf(rows, checkRow)
  )
}
