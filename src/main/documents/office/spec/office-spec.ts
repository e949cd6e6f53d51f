/** What the agent says about a file: its content and structure. The look is the writers' business. */

export type OfficeSpec = WordSpec | PowerPointSpec | SpreadsheetSpec

/**
 * At least one element by type, so that `slides[0]` can be read without a check, as generatePptx
 * does when the deck has no title.
 */
type NonEmpty<T> = readonly [T, ...T[]]

interface FileSpec {
  author?: string
  fileName?: string
}

export interface WordSpec extends FileSpec {
  format: 'docx'
  title: string
  subtitle?: string
  blocks: readonly WordBlock[]
}

export type WordBlock =
  | { type: 'heading'; text: string; level?: 1 | 2 | 3 }
  | { type: 'paragraph'; text: string }
  | { type: 'bullets' | 'numbered'; items: readonly string[] }
  | WordTable
  | { type: 'pageBreak' }

export interface WordTable {
  type: 'table'
  headers: readonly string[]
  /**
   * Each row holds as many cells as there are headers. An undefined cell stands for an empty one,
   * so a gap keeps its place in the row.
   */
  rows: readonly (readonly (string | undefined)[])[]
}

export interface PowerPointSpec extends FileSpec {
  format: 'pptx'
  title?: string
  subject?: string
  slides: NonEmpty<SlideSpec>
}

export const SLIDE_LAYOUTS = ['title', 'content', 'section'] as const
export type SlideLayout = (typeof SLIDE_LAYOUTS)[number]

export interface SlideSpec {
  /**
   * When it is left out, the writer draws a first slide without body and bullets as 'title' and
   * others as 'content'.
   */
  layout?: SlideLayout
  title: string
  subtitle?: string
  body?: string
  bullets?: readonly string[]
  speakerNotes?: string
}

export interface SpreadsheetSpec extends FileSpec {
  format: 'xlsx'
  title?: string
  sheets: NonEmpty<SheetSpec>
}

export const COLUMN_TYPES = ['text', 'number', 'currency', 'percent', 'date', 'boolean'] as const
export type ColumnType = (typeof COLUMN_TYPES)[number]

export interface SheetSpec {
  name: string
  columns: readonly { header: string; type?: ColumnType }[]
  rows: readonly (readonly SpreadsheetCell[])[]
  /**
   * One cell per column, as in a row: with three columns, a total for the last one needs two cells
   * before it, which may be null.
   */
  totals?: readonly SpreadsheetCell[]
}

export type SpreadsheetCell = null | boolean | number | string | { formula: string }
