import type { ColumnType, SheetSpec, SpreadsheetCell } from '../../spec/office-spec.ts'
import { dateSerial } from './date-serial.ts'
import { type NumberFormat, stylesOfFormat } from './styles.ts'

const MIN_COLUMN_WIDTH = 9
const MAX_COLUMN_WIDTH = 60
const COLUMN_PADDING = 3

export interface Column {
  letters: string
  type: ColumnType
  /** In characters. */
  width: number
  styles: { body: number; totals: number }
}

/** Decides the look of each column by its type and by what it holds. */
export function layOutColumns({ columns, rows, totals }: SheetSpec): Column[] {
  return columns.map(({ header, type = 'text' }, index) => {
    const body = rows.map(row => row[index] ?? null)
    const lengths = [...body, totals?.[index] ?? null].map(cell => displayLength(cell, type))
    const wanted = Math.max(header.length, ...lengths) + COLUMN_PADDING
    return {
      letters: columnLetter(index),
      type,
      width: Math.min(MAX_COLUMN_WIDTH, Math.max(MIN_COLUMN_WIDTH, wanted)),
      styles: stylesOfFormat(columnNumFmt(type, body)),
    }
  })
}

/** 0 is A, 25 is Z, 26 is AA. */
export function columnLetter(index: number): string {
  const last = String.fromCharCode(65 + (index % 26))
  return index < 26 ? last : columnLetter(Math.floor(index / 26) - 1) + last
}

function columnNumFmt(type: ColumnType, body: SpreadsheetCell[]): NumberFormat {
  // A boolean column may also count: its total is a number.
  if (type === 'text' || type === 'boolean') return 'general'
  if (type !== 'number') return type
  return body.some(cell => typeof cell === 'number' && !Number.isInteger(cell)) ? 'decimal' : 'integer'
}

function displayLength(cell: SpreadsheetCell, type: ColumnType): number {
  if (cell === null) return 0
  if (typeof cell === 'boolean') return 'FALSE'.length
  if (typeof cell === 'number') return numberLength(cell, type)
  // What a formula yields is not known here.
  if (typeof cell !== 'string') return 12
  return type === 'date' && dateSerial(cell) !== undefined ? 'yyyy-mm-dd'.length : cell.length
}

function numberLength(value: number, type: ColumnType): number {
  const digits = String(BigInt(Math.trunc(Math.abs(value)))).length
  const separators = Math.floor((digits - 1) / 3)
  const fraction = type === 'percent' ? 3 : type === 'currency' || !Number.isInteger(value) ? 4 : 0
  const signs = Number(type === 'currency') + Number(value < 0)
  return digits + separators + fraction + signs
}
