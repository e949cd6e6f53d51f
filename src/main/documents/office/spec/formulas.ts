/**
 * A formula runs on the machine of whoever opens the workbook, and some functions reach the network or other files.
 * So only plain calculation over the workbook's own cells may pass. The check takes away, kind by kind, what is known
 * to be harmless; every word that is left has to be an allowed function.
 */

import { invalid } from '../office-error.ts'
import type { SpreadsheetCell } from './office-spec.ts'

const MAX_FORMULA_LENGTH = 512

// biome-ignore format: a list of words reads better as a paragraph
const ALLOWED_FORMULA_FUNCTIONS = [
  'ABS', 'AND', 'AVERAGE', 'AVERAGEIF', 'AVERAGEIFS', 'CEILING', 'CONCAT', 'COUNT', 'COUNTA', 'COUNTBLANK',
  'COUNTIF', 'COUNTIFS', 'DATE', 'DAY', 'FLOOR', 'IF', 'IFERROR', 'INT', 'MAX', 'MEDIAN', 'MIN', 'MOD', 'MONTH',
  'NOT', 'OR', 'PRODUCT', 'ROUND', 'ROUNDDOWN', 'ROUNDUP', 'SUBTOTAL', 'SUM', 'SUMIF', 'SUMIFS', 'SUMPRODUCT',
  'TEXT', 'TODAY', 'YEAR',
]
const ALLOWED_WORDS = new Set([...ALLOWED_FORMULA_FUNCTIONS, 'TRUE', 'FALSE'])

/**
 * A text literal or a quoted sheet name, whichever opens first, as a spreadsheet program reads them. A search for
 * literals alone would take all that lies between two sheet names with a double quote in them for harmless text.
 */
export const QUOTED = /("(?:[^"]|"")*"|'[^']*')/g
const FORMULA_CHARSET = /^[\w .,:()+\-*/^&<>=%$!']*$/
const SHEET_PREFIX = /(?:'([^'!]{1,31})'|([\p{L}_][\p{L}\p{M}\p{N}_.]{0,30}))!/gu
const CELL_REFERENCE = /\$?[A-Za-z]{1,3}\$?\d{1,7}(?![\w(])/g
const IDENTIFIER = /[A-Za-z_][\w.]*/g

export const isFormula = (cell: SpreadsheetCell | undefined): cell is { formula: string } =>
  typeof cell === 'object' && cell !== null

export const normalizeFormula = (formula: string): string => formula.trim().replace(/^=/, '')

/** Spreadsheet programs ignore the case of a sheet's name. */
export const sheetKey = (name: string): string => name.trim().toLowerCase()

/** `sheetNames` holds the keys of the workbook's own sheets: for any other, Excel asks the person for a file. */
export function assertSafeFormula(formula: string, sheetName: string, sheetNames: ReadonlySet<string>): void {
  const refuse = (fault: string) =>
    invalid(`Sheet "${sheetName}" formula "${formula.slice(0, 80)}" ${fault}.`)
  let rest = normalizeFormula(formula)
  if (!rest || formula.length > MAX_FORMULA_LENGTH)
    invalid(`Sheet "${sheetName}" formulas must contain between 1 and ${MAX_FORMULA_LENGTH} characters.`)

  rest = rest.replace(QUOTED, quoted => (quoted.startsWith('"') ? '0' : quoted))
  // Sheets have names in every script.
  if (!FORMULA_CHARSET.test(rest.replace(SHEET_PREFIX, ''))) refuse('contains unsupported characters')

  rest = rest.replace(SHEET_PREFIX, (_, quoted?: string, bare?: string) => {
    const named = quoted ?? bare ?? ''
    return sheetNames.has(sheetKey(named))
      ? ''
      : refuse(`names "${named}", which is no sheet of this workbook`)
  })
  if (/[!']/.test(rest)) refuse('has an invalid sheet reference')

  const words = rest.replace(CELL_REFERENCE, '0').toUpperCase().match(IDENTIFIER)
  const unknown = words?.find(word => !ALLOWED_WORDS.has(word))
  if (unknown) {
    const allowed = ALLOWED_FORMULA_FUNCTIONS.join(', ')
    invalid(
      `Sheet "${sheetName}" formula uses ${unknown}, which is not in the supported function set (${allowed}).`,
    )
  }
  if (!hasBalancedParentheses(rest)) refuse('has unbalanced parentheses')
}

function hasBalancedParentheses(text: string): boolean {
  let open = 0
  for (const character of text) {
    if (character === '(') open++
    else if (character === ')' && --open < 0) return false
  }
  return open === 0
}
