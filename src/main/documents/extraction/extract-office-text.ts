import type { OfficeKind, OfficeText } from './office-kind.ts'
import { readOfficePackage } from './office-package.ts'
import { sheetText } from './sheet-text.ts'
import { slidesText } from './slides-text.ts'
import { wordText } from './word-text.ts'

const MAX_CHARACTERS = 400_000
/** Reading goes on a little past the limit, since tidying the blank lines makes the text shorter. */
const MAX_READ_CHARACTERS = MAX_CHARACTERS * 1.1

const READERS = { word: wordText, slides: slidesText, sheet: sheetText }

/** The words of a Word, PowerPoint or Excel file. It holds its thread: the main process calls `officeTextOf`. */
export function extractOfficeText(bytes: Uint8Array, kind: OfficeKind): OfficeText {
  let read = ''
  for (const piece of READERS[kind](readOfficePackage(bytes))) {
    read += piece
    if (read.length > MAX_READ_CHARACTERS) break
  }
  // Tabs at the start belong to a table whose first cells are empty.
  const text = read
    .replace(/\n{3,}/g, '\n\n')
    .replace(/^\n+/, '')
    .trimEnd()
  if (!text) throw new Error('That file has no readable text in it.')
  if (text.length <= MAX_CHARACTERS && read.length <= MAX_READ_CHARACTERS)
    return { kind, text, truncated: false }
  const notice = '\n\n[Truncated — the rest of the file was not read.]'
  return { kind, text: text.slice(0, MAX_CHARACTERS) + notice, truncated: true }
}
