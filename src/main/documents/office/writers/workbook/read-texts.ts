import type { ColumnType, SheetSpec, SpreadsheetCell } from '../../spec/office-spec.ts'
import { dateSerial } from './date-serial.ts'

/** A leading zero makes a code, such as a postcode, and a workbook keeps no more than 15 digits of a number. */
const AMOUNT = /^-?(?!0\d|(?:\.?\d){16})\d+(?:\.\d+)?$/

/** "$300" or "-1,250.50". Only in dollars: elsewhere the comma may be a decimal one. */
const DOLLARS = /^-?\$?(?:\d+|\d{1,3}(?:,\d{3})+)(?:\.\d+)?$/

/**
 * Puts a number in place of each text that stands for a date or an amount: no sum counts a text. An empty one becomes an
 * empty cell, or whatever is computed with it would be an error.
 */
export function readTexts(sheet: SheetSpec): SheetSpec {
  const read = (cells: readonly SpreadsheetCell[]) =>
    cells.map((cell, at) => {
      if (typeof cell !== 'string') return cell
      return cell.trim() ? (numberIn(cell, sheet.columns[at]?.type) ?? cell) : null
    })
  return { ...sheet, rows: sheet.rows.map(read), ...(sheet.totals && { totals: read(sheet.totals) }) }
}

function numberIn(text: string, type: ColumnType = 'text'): number | undefined {
  if (type === 'date') return dateSerial(text)
  if (type === 'text' || type === 'boolean') return undefined
  const amount = type === 'currency' && DOLLARS.test(text) ? text.replace(/[$,]/g, '') : text
  return AMOUNT.test(amount) ? Number(amount) : undefined
}
