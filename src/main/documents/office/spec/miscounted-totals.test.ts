import { expect, test } from 'vitest'
import { miscountedTotals } from './miscounted-totals.ts'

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

test('totals that leave out the last row, or count themselves, are told', () => {
  expect(totalling('=SUM(B2:B38)', 'SUM(C2:C41)', 'average($D$2:$D$42)')).toEqual([
    'The rows of "Costs" end at row 41, but its totals hold =SUM(B2:B38), =average($D$2:$D$42).',
  ])
})

test.each([
  'sum($B$2:$B$41)',
  'SUM(B2:B40)',
  'SUM(B2:B20)-SUM(B21:B41)',
  'SUM(B12:B20)',
  "SUM('My data'!B2:B9,Data!B2:B9)",
  '"B2:B9"',
])('%s is no miscount', formula => expect(totalling(formula)).toEqual([]))
