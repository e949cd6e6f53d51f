import type { ColumnType, SheetSpec, SpreadsheetCell } from '../../spec/office-spec.ts'
import { dateSerial } from './date-serial.ts'

/** A leading zero makes a code, such as a postcode, and a workbook keeps no more than 15 digits of a number. */
const AMOUNT = /^-?(?!0\d|(?:\.?\d){16})\d+(?:\.\d+)?$/

/** Puts a number in place of each text that stands for a date or an amount: no sum counts a text. */
export function readTexts(sheet: SheetSpec): SheetSpec {
  const read = (cells: readonly SpreadsheetCell[]) =>
    cells.map((cell, at) =>
      typeof cell === 'string' ? (numberIn(cell, sheet.columns[at]?.type) ?? cell) : cell,
    )
  return { ...sheet, rows: sheet.rows.map(read), ...(sheet.totals && { totals: read(sheet.totals) }) }
}

function numberIn(text: string, type: ColumnType = 'text'): number | undefined {
  if (type === 'date') return dateSerial(text)
  return type !== 'text' && type !== 'boolean' && AMOUNT.test(text) ? Number(text) : undefined
}
