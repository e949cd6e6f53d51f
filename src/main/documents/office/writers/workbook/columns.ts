import { QUOTED } from '../../spec/formulas.ts'
import { textWidth } from '../../spec/line-estimate.ts'
import type { ColumnType, SheetSpec, SpreadsheetCell } from '../../spec/office-spec.ts'
import { type NumberFormat, stylesOfFormat } from './styles.ts'

const MIN_COLUMN_WIDTH = 9
const MAX_COLUMN_WIDTH = 60
const COLUMN_PADDING = 3

export interface Column {
  letters: string
  /** In characters. */
  width: number
  styles: { body: number; totals: number }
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
    const stylesOf = (shown: string) =>
      stylesOfFormat(columnNumFmt(type, shown, hasFractions && readsOtherColumns(shown, letters)))
    const styles = { body: stylesOf(numbers).body, totals: stylesOf(numbers && numbers + total).totals }
    return { letters, width, styles }
  })
}

/** 0 is A, 25 is Z, 26 is AA. */
export function columnLetter(index: number): string {
  const last = String.fromCharCode(65 + (index % 26))
  return index < 26 ? last : columnLetter(Math.floor(index / 26) - 1) + last
}

/** Typed, as in 12.5, 1e-7 and 19%, or to be expected of a quotient, a mean, or a cell of another sheet. */
const FRACTION = /\.\d|\de-|%|[/!]|AVERAGE|MEDIAN/i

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

/** All numbers and formulas, such as " 3 12.5 =B2*C2", without quoted texts. Empty while none is filled in. */
function numbersIn(cells: SpreadsheetCell[]): string {
  const numbers = cells.map(cell => {
    if (typeof cell === 'number') return ` ${cell}`
    return cell && typeof cell === 'object' ? ` =${cell.formula.replace(QUOTED, '')}` : ''
  })
  return numbers.join('')
}

function displayLength(cell: SpreadsheetCell, type: ColumnType): number {
  if (cell === null) return 0
  if (typeof cell === 'boolean') return 'FALSE'.length
  if (typeof cell === 'number') return numberLength(cell, type)
  if (typeof cell === 'string') return textWidth(cell)
  // What a formula yields is not known here. It may show decimals.
  return type === 'number' ? 15 : 12
}

function numberLength(value: number, type: ColumnType): number {
  if (type === 'date') return 'yyyy-mm-dd'.length
  const digits = String(BigInt(Math.trunc(Math.abs(value)))).length
  const separators = Math.floor((digits - 1) / 3)
  const fraction = type === 'percent' ? 3 : type === 'currency' || !Number.isInteger(value) ? 4 : 0
  const signs = Number(type === 'currency') + Number(value < 0)
  return digits + separators + fraction + signs
}
