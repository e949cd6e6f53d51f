/*
 * Feeds small workbooks to `miscountedTotals` and checks which totals it reports. One helper
 * varies the formulas over a fixed table, while the last test varies the cells and finds out which
 * end rows are accepted.
 */
import { expect, test } from 'vitest'
import { miscountedTotals } from './miscounted-totals.ts'
import type { SpreadsheetCell } from './office-spec.ts'

/**
 * The header is row 1, so the 40 rows are 2 to 41. The last one is blank, which makes 40 the last
 * filled row; a total may end at either.
 */
const totalling = (...formulas: string[]) =>
  miscountedTotals({
    format: 'xlsx',
    sheets: [
      {
        name: 'Costs',
        columns: formulas.map(header => ({ header })),
        rows: Array.from({ length: 40 }, (_, at) => formulas.map(() => (at < 39 ? 1 : ''))),
        totals: formulas.map(formula => ({ formula })),
      },
    ],
  })

// Ending at 38 is too early, and 42 is the row of the totals themselves.
test('totals that leave out the last row, or count themselves, are told', () => {
  expect(totalling('=SUM(B2:B38)', 'SUM(C2:C41)', 'average($D$2:$D$42)')).toEqual([
    'The rows of "Costs" end at row 41, but its totals hold =SUM(B2:B38), =average($D$2:$D$42).',
  ])
})

// Passing takes one of these: naming row 40 or 41, not starting at row 2, or pointing to another
// sheet or mere text.
test.each([
  'sum($B$2:$B$41)',
  'SUM(B2:B40)',
  'SUM(B2:B20)-SUM(B21:B41)',
  'SUM(B12:B20)',
  "SUM('My data'!B2:B9,Data!B2:B9)",
  '"B2:B9"',
])('%s is no miscount', formula => expect(totalling(formula)).toEqual([]))

// With subtotals, row 5 holds the last amount, since `B5` in row 6 names a row other than its own.
// So ends 5 and 6 pass.
test.each<[string, SpreadsheetCell[], number[]]>([
  ['an average below them', [1, 2, 3, { formula: '=AVERAGE(B2:B4)' }], [4, 5]],
  ['subtotals', [1, { formula: 'B3*C3' }, { formula: 'SUM(B2:B3)' }, 4, { formula: 'B5' }], [5, 6]],
  ['growth from row to row', [1, { formula: 'B2*2' }, { formula: 'B3*2' }], [4]],
])('totals of amounts with %s may end at the last amount or the last row', (_, cells, ends) => {
  const isMeant = (end: number) => {
    const rows = cells.map(cell => ['Text', cell])
    const sheet = { name: 'S', columns: [], rows, totals: [{ formula: `SUM(B2:B${end})` }] }
    return miscountedTotals({ format: 'xlsx', sheets: [sheet] }).length === 0
  }
  expect([3, 4, 5, 6].filter(isMeant)).toEqual(ends)
})
