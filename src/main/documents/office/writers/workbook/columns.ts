import { isFormula, QUOTED } from '../../spec/formulas.ts'
import { textWidth } from '../../spec/line-estimate.ts'
import type { ColumnType, SheetSpec, SpreadsheetCell } from '../../spec/office-spec.ts'
import type { NumberFormat } from './styles.ts'

const MIN_COLUMN_WIDTH = 9
const MAX_COLUMN_WIDTH = 60
const COLUMN_PADDING = 3

export interface Column {
  type: ColumnType
  letters: string
  /** In characters. */
  width: number
  formats: { body: NumberFormat; totals: NumberFormat }
  /** Whether a typed number has more digits than the usual format shows. */
  isPrecise: boolean
}

/** Decides the look of each column by its type and by what it holds. */
export function layOutColumns({ columns, rows, totals }: SheetSpec): Column[] {
  const measured = columns.map(({ header, type = 'text' }, index) => {
    const body = rows.map(row => row[index] ?? null)
    const total = totals?.[index] ?? null
    const lengths = [...body, total].map(cell => displayLength(cell, type))
    const wanted = Math.max(textWidth(header), ...lengths) + COLUMN_PADDING
    const width = Math.min(MAX_COLUMN_WIDTH, Math.max(MIN_COLUMN_WIDTH, wanted))
    return { type, width, numbers: numbersIn(body), total: numbersIn([total]) }
  })
  const hasFractions = measured.some(({ type, numbers, total }) =>
    numbers ? FRACTION.test(numbers + total) : type === 'number',
  )
  return measured.map(({ type, width, numbers, total }, index) => {
    const letters = columnLetter(index)
    const formatOf = (shown: string) =>
      columnNumFmt(type, shown, hasFractions && readsOtherColumns(shown, letters))
    const formats = { body: formatOf(numbers), totals: formatOf(numbers && numbers + total) }
    const isPrecise = (type === 'percent' ? / -?\d+\.\d{4}/ : / -?\d+\.\d{3}/).test(numbers + total)
    return { type, letters, width, formats, isPrecise }
  })
}

const PRECISE_FORMATS: Partial<Record<NumberFormat, NumberFormat>> = {
  decimal: 'preciseDecimal',
  percent: 'precisePercent',
}

/** A typed price of 0.0359 keeps its digits. What a formula yields does not, or an invoice would show tenths of a cent. */
export function cellFormat(
  cell: SpreadsheetCell,
  { formats, isPrecise }: Column,
  row: keyof Column['formats'],
): NumberFormat {
  if (typeof cell === 'boolean') return 'boolean'
  const format = formats[row]
  return isPrecise && !isFormula(cell) ? (PRECISE_FORMATS[format] ?? format) : format
}

/** 0 is A, 25 is Z, 26 is AA. */
export function columnLetter(index: number): string {
  const last = String.fromCharCode(65 + (index % 26))
  return index < 26 ? last : columnLetter(Math.floor(index / 26) - 1) + last
}

/** Typed, as in 12.5, 1e-7 and 19%, or to be expected of a quotient, a mean, hours, or a cell of another sheet. */
const FRACTION = /\.\d|\de-|%|[/!]|AVERAGE|MEDIAN|\)\*24\b|\b24\*\(/i

/** What formulas yield, or somebody will fill in, is not known here, and without decimals 391.51 would read 392. */
function columnNumFmt(type: ColumnType, numbers: string, readsFractions: boolean): NumberFormat {
  // A boolean column may also count: its total is a number.
  if (type === 'text' || type === 'boolean') return 'general'
  if (type !== 'number') return type
  return !numbers || readsFractions || FRACTION.test(numbers) ? 'decimal' : 'integer'
}

/** The sum of a column of whole numbers is whole, whatever the rest of the sheet holds. */
const readsOtherColumns = (numbers: string, own: string): boolean =>
  numbers.match(/[A-Z]+(?=\$?\d)/gi)?.some(letters => letters.toUpperCase() !== own) ?? false

/**
 * All numbers and formulas, such as " 3 12.5=B2*C2", without quoted texts: only a typed number follows a space. Empty
 * while none is filled in.
 */
function numbersIn(cells: SpreadsheetCell[]): string {
  const numbers = cells.map(cell => {
    if (typeof cell === 'number') return ` ${cell}`
    return isFormula(cell) ? `=${cell.formula.replace(QUOTED, '').replaceAll(' ', '')}` : ''
  })
  return numbers.join('')
}

function displayLength(cell: SpreadsheetCell, type: ColumnType): number {
  if (cell === null) return 0
  if (typeof cell === 'boolean') return 'FALSE'.length
  if (typeof cell === 'number') return numberLength(cell, type)
  if (typeof cell === 'string') return textWidth(cell)
  // What a formula yields is not known here. It may show decimals.
  return type === 'number' ? 15 : Math.max(12, textWidth(expectedText(cell, type)))
}

/**
 * The text that a cell shows, as far as it is known: of a formula its longest one, or some words where it joins cells.
 * Only in a text column: elsewhere a formula's texts are what a SUMIF looks for.
 */
export function expectedText(cell: SpreadsheetCell, type: ColumnType): string {
  if (typeof cell === 'string') return cell
  if (type !== 'text' || !isFormula(cell)) return ''
  const texts = (cell.formula.match(QUOTED) ?? []).map(quoted =>
    quoted.startsWith('"') ? quoted.slice(1, -1) : '',
  )
  if (/&|CONCAT/i.test(cell.formula.replace(QUOTED, ''))) texts.push(' '.repeat(30))
  return texts.reduce((longest, text) => (textWidth(text) > textWidth(longest) ? text : longest), '')
}

function numberLength(value: number, type: ColumnType): number {
  if (type === 'date') return 'yyyy-mm-dd'.length
  const digits = String(BigInt(Math.trunc(Math.abs(value)))).length
  const separators = Math.floor((digits - 1) / 3)
  const fraction = type === 'percent' ? 3 : type === 'currency' || !Number.isInteger(value) ? 4 : 0
  const signs = Number(type === 'currency') + Number(value < 0)
  return digits + separators + fraction + signs
}
