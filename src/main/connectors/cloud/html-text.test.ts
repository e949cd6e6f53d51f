/*
 * Checks the text that textOfHtml makes of HTML mails, line by line. The first group of cases
 * covers tables, where a tab separates columns and empty cells must keep their place; the last
 * test covers quotations.
 */
import { expect, test } from 'vitest'
import { textOfHtml } from './html-text.ts'

// In the second case, "Name" spans two rows, so the row below begins with a tab, and "Week 1"
// spans two columns, hence the two tabs after it.
test.each([
  [
    'written with Outlook, which puts a paragraph into each cell',
    `<table><tr><td><p>&nbsp;</p></td><td><p>Mon</p></td><td><p>Tue</p></td></tr>
     <tr><td><p>Anna</p></td><td><p>&nbsp;</p></td><td><p>9-5</p><p>Bar</p></td></tr></table>`,
    ['\tMon\tTue', 'Anna\t\t9-5 / Bar'],
  ],
  [
    'copied from Excel, with cells that cover several columns or rows',
    `<tr><td rowspan=2>Name<td colspan="2">Week 1<td>Week 2
     <tr><td>Mon<td>Tue<td>Mon
     <tr><td>Anna<td><td>9-5`,
    ['Name\tWeek 1\t\tWeek 2', '\tMon\tTue\tMon', 'Anna\t\t9-5'],
  ],
  [
    'that only lays out a mail, but for the one inside it',
    `<table><tr><td>&nbsp;<td><h1>News</h1><p>Hello</p>
     <table><tr><td>Total<td>5</tr></table>Bye<td> </tr></table>Footer`,
    ['News', 'Hello', 'Total\t5', 'Bye', 'Footer'],
  ],
])('keeps the columns of a table %s', (_, html, lines) => {
  expect(textOfHtml(html).split('\n')).toEqual(lines)
})

// A border of none alone means indentation, but with a border-left it is still a quotation. Nine
// nested quotations give just five marks, the deepest level.
test('quoted words are marked, and those of the sender between them are not', () => {
  const html = `No.<blockquote type="cite">Shall we cancel?<table><tr><td>Fee<td>5</table><table><tr><td>
    <blockquote style="border:none;border-left:solid blue 1pt">Ann asked</blockquote></table>Eve</blockquote>Keep it.
    <blockquote style="margin: 0 0 0 40px; border: none"><p>My list</p></blockquote>Bob${'<blockquote>'.repeat(9)}Hi`
  expect(textOfHtml(html).split('\n')).toEqual([
    ...['No.', '> Shall we cancel?', '> Fee\t5', '> > Ann asked', '> Eve', 'Keep it.', 'My list', 'Bob'],
    '> > > > > Hi',
  ])
})
