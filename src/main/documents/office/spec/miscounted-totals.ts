import { isFormula, normalizeFormula, QUOTED } from './formulas.ts'
import type { OfficeSpec, SheetSpec, SpreadsheetCell } from './office-spec.ts'

/**
 * Models miscount the rows of long tables, and the total of too few is a figure like any other. It may be meant, so this
 * is nothing to refuse or correct: a sentence for each sheet whose totals begin with its first row and leave out its last.
 */
export const miscountedTotals = (spec: OfficeSpec): string[] =>
  spec.format === 'xlsx' ? spec.sheets.flatMap(miscountOf) : []

function miscountOf({ name, rows, totals = [] }: SheetSpec): string[] {
  const lastRow = rows.length + 1
  // An empty row often sets the totals off.
  const lastFilledRow = rows.findLastIndex(row => row.some(cell => cell !== null && cell !== '')) + 2
  // Below the amounts may stand an average or taxes, which are not to be counted: they name other rows than their own.
  const isAmount = (cell: SpreadsheetCell, row: number) =>
    typeof cell === 'number' || (isFormula(cell) && naming(row).test(cell.formula))
  const lastAmountRow = rows.findLastIndex((row, at) => row.some(cell => isAmount(cell, at + 2))) + 2
  const namesLastRow = naming(lastRow, lastFilledRow, lastAmountRow)
  const formulas = totals.filter(isFormula).map(({ formula }) => normalizeFormula(formula))
  const miscounted = formulas.filter(formula => {
    const references = formula.replace(QUOTED, '')
    return FROM_FIRST_ROW.test(references) && !namesLastRow.test(references)
  })
  if (miscounted.length === 0) return []
  const held = miscounted.map(formula => `=${formula}`).join(', ')
  return [`The rows of "${name}" end at row ${lastRow}, but its totals hold ${held}.`]
}

/** A cell in one of these rows, or a range that ends there. */
const naming = (...rows: number[]) => new RegExp(`[A-Z]\\$?(${rows.join('|')})\\b(?!:)`, 'i')

/** "B2:B…" in this sheet: before the cells of another stands an exclamation mark. */
const FROM_FIRST_ROW = /(?<![!$\w])\$?[A-Z]+\$?2:/i
