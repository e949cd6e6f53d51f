/*
 * Checks an unknown value as a workbook and counts its characters, failing through `invalid` at
 * the first breach of a rule. It makes two passes over the sheets: the first claims their names in
 * one shared set, the second checks columns, rows and totals, and holds formulas against that full
 * set. The counts add up from cell to row to sheet to workbook, and validate-spec.ts compares the
 * sum with the limit for a whole file.
 */
import { isRecord } from '../../../../shared/is-record.ts'
import { invalid } from '../office-error.ts'
import { withoutForbiddenCharacters } from '../writers/xml-text.ts'
import {
  type Fields,
  isSafeText,
  list,
  optionalChoice,
  optionalText,
  record,
  requiredText,
  sumOf,
} from './field-rules.ts'
import { assertSafeFormula, sheetKey } from './formulas.ts'
import { COLUMN_TYPES } from './office-spec.ts'

const SPREADSHEET_LIMITS = {
  maxSheets: 10,
  maxColumns: 40,
  maxRows: 1000,
  maxSheetNameLength: 31,
  maxHeaderLength: 200,
  maxCellLength: 2000,
}
const { maxSheets, maxColumns, maxRows, maxSheetNameLength, maxHeaderLength, maxCellLength } =
  SPREADSHEET_LIMITS

/** Returns the number of characters in the workbook, as the checks of its sheets and cells do for theirs. */
export function checkSpreadsheet(spec: Fields): number {
  const title = optionalText(spec.title, 'Spreadsheet title', 500)
  // Author and file name are checked but not counted.
  optionalText(spec.author, 'Spreadsheet author', 200)
  optionalText(spec.fileName, 'Spreadsheet file name', 200)
  const sheets = list(
    spec.sheets,
    1,
    maxSheets,
    `Spreadsheets must contain between 1 and ${maxSheets} sheets.`,
  )
  // Holds the keys made by sheetKey, not the names as given, so a lookup has to go through the
  // same function.
  const takenNames = new Set<string>()
  // All names first: a formula may point at a later sheet.
  const named = sheets.map(value => {
    const sheet = record(value, 'Every sheet must be an object.')
    return { sheet, name: claimName(sheet.name, takenNames) }
  })
  return title.length + sumOf(named, ({ sheet, name }) => checkSheet(sheet, name, takenNames))
}

function checkSheet(sheet: Fields, name: string, sheetNames: ReadonlySet<string>): number {
  const columns = list(
    sheet.columns,
    1,
    maxColumns,
    `Sheet "${name}" must define between 1 and ${maxColumns} columns.`,
  )
  // A sheet "S" with the header "H" and the single cell 1 counts 2: the name and the header, since
  // numbers add nothing.
  let characters = name.length + sumOf(columns, column => checkColumn(column, name))

  const width = columns.length
  const checkRow = (row: unknown, which: string) => {
    // Minimum and maximum are the same, which makes the width exact. Short rows are refused, not
    // filled up.
    const cells = list(
      row,
      width,
      width,
      `${which} in sheet "${name}" must have exactly one cell per column (${width}).`,
    )
    return sumOf(cells, cell => checkCell(cell, name, sheetNames))
  }
  const rows = list(sheet.rows, 1, maxRows, `Sheet "${name}" must contain between 1 and ${maxRows} rows.`)
  characters += sumOf(rows, row => checkRow(row, 'Every row'))
  // Only undefined means that there is no totals row. It obeys the same rules as a data row but
  // does not count towards maxRows.
  if (sheet.totals !== undefined) characters += checkRow(sheet.totals, 'The totals row')
  return characters
}

function claimName(value: unknown, takenNames: Set<string>): string {
  const name = requiredText(value, 'Sheet name', maxSheetNameLength)
  // An apostrophe inside a name is allowed: "Ada's" passes, "'Ada" does not.
  if (/[[\]:*?/\\]|^'|'$/.test(name))
    invalid(`Sheet name "${name}" may not contain [ ] : * ? / \\ or start or end with an apostrophe.`)
  // Compared as they will be written: two sheets of one name make a damaged workbook.
  const key = sheetKey(withoutForbiddenCharacters(name))
  if (key === 'history') invalid(`Excel keeps the sheet name "${name}" for itself. Choose another.`)
  // "Data" and "data " share a key, and so do "a b" and "a\x01b".
  if (takenNames.has(key)) invalid(`Sheet name "${name}" is used more than once.`)
  takenNames.add(key)
  // Returned as it was given, for the messages and the count. The key serves comparison alone.
  return name
}

function checkColumn(value: unknown, sheetName: string): number {
  const column = record(value, `Every column in sheet "${sheetName}" must be an object.`)
  const header = requiredText(column.header, `Sheet "${sheetName}" column header`, maxHeaderLength)
  optionalChoice(
    column.type,
    COLUMN_TYPES,
    `Sheet "${sheetName}" column type must be text, number, currency, percent, date, or boolean.`,
  )
  return header.length
}

function checkCell(cell: unknown, sheetName: string, sheetNames: ReadonlySet<string>): number {
  if (cell === null || typeof cell === 'boolean') return 0
  if (typeof cell === 'number')
    return Number.isFinite(cell) ? 0 : invalid(`Sheet "${sheetName}" contains a non-finite number.`)
  // Has to come before the plain string test below: a string that gets past this line is too long
  // or holds a forbidden character.
  if (isSafeText(cell, maxCellLength)) return cell.length
  if (typeof cell === 'string')
    invalid(`Sheet "${sheetName}" cell text must contain at most ${maxCellLength} safe characters.`)
  if (!isRecord(cell) || typeof cell.formula !== 'string')
    invalid(
      `Sheet "${sheetName}" contains a cell that is not text, a number, a boolean, null, or a formula object.`,
    )
  // Throws when it refuses. The formula then counts at its full length as written, with spaces and
  // a leading equals sign.
  assertSafeFormula(cell.formula, sheetName, sheetNames)
  return cell.formula.length
}
