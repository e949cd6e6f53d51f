import { rowText } from '../../documents/extraction/table-row.ts'

const COLUMNS = /\scolspan\s*=\s*["']?([2-9])(?!\d)/i
const ROWS = /\srowspan\s*=\s*["']?(\d{1,3})(?!\d)/i

/** More marks than these would let a hostile mail make its text grow without end. */
const DEEPEST_MARKS = '> '.repeat(5)

/** Tall cells count only in so many columns: otherwise a few of them could make every row of a hostile mail long. */
const MAX_COVERED_COLUMNS = 64

type Cell = readonly string[]
const EMPTY: Cell = []

/**
 * The lines of an HTML text. A table's row with two or more filled cells is one line, with its columns in place. Any
 * other row only lays out the text and keeps its lines. A table in a cell ends the row around it, so none is nested, and
 * so does a quotation, whose lines are marked as in a plain mail.
 */
export class TableLines {
  readonly #lines: string[] = []
  /** Where the next line goes: into the open cell, or else to the others. */
  #target = this.#lines
  #row: Cell[] = []
  #rowNumber = 0
  /** Of each quotation that is open, the marks before its lines, such as "> > ". */
  readonly #quotations: string[] = []
  /** For each column, the number of the first row that is below a cell of several rows. */
  readonly #freeFrom = Array<number>(MAX_COVERED_COLUMNS).fill(0)

  add(line: string): void {
    if (line) this.#target.push(this.#target === this.#lines ? this.#marks + line : line)
  }

  get #marks(): string {
    return this.#quotations.at(-1) ?? ''
  }

  /** Heeds the tags of tables, rows, cells and quotations. */
  pass(tag: string, attributes: string): void {
    switch (tag) {
      case 'td':
      case 'th':
        this.#startCell(attributes)
        break
      case 'tr':
        this.#endRow()
        this.#rowNumber++
        break
      case '/tr':
        this.#endRow()
        break
      case 'table':
      case '/table':
        this.#endRow()
        this.#freeFrom.fill(0)
        break
      case 'blockquote': {
        this.#endRow()
        const isMarked = !isIndentation(attributes) && this.#marks !== DEEPEST_MARKS
        this.#quotations.push(isMarked ? `${this.#marks}> ` : this.#marks)
        break
      }
      case '/blockquote':
        this.#endRow()
        this.#quotations.pop()
    }
  }

  finish(): readonly string[] {
    this.#endRow()
    return this.#lines
  }

  #startCell(attributes: string): void {
    const row = this.#row
    while ((this.#freeFrom[row.length] ?? 0) > this.#rowNumber) row.push(EMPTY)
    const start = row.length
    const end = start + Number(COLUMNS.exec(attributes)?.[1] ?? 1)
    this.#target = []
    row.push(this.#target)
    while (row.length < end) row.push(EMPTY)
    const rows = Number(ROWS.exec(attributes)?.[1] ?? 1)
    if (rows > 1) this.#freeFrom.fill(this.#rowNumber + rows, start, end)
  }

  #endRow(): void {
    const filled = this.#row.filter(cell => cell.length > 0)
    const lines = filled.length > 1 ? [rowText(this.#row.map(cell => cell.join('\n\n')))] : filled[0]
    this.#row = []
    this.#target = this.#lines
    for (const line of lines ?? []) this.add(line)
  }
}

/** Gmail and Apple Mail indent the sender's own words with the tag of a quotation. */
const isIndentation = (attributes: string): boolean =>
  /border\s*:\s*none/i.test(attributes) && !/border-left/i.test(attributes)
