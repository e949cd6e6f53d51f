/*
 * Runs whole specs through assertValidOfficeSpec: one table of specs that must pass, and one of
 * specs paired with a piece of the sentence that refuses them. Small builders wrap a fragment in
 * an otherwise valid spec, so that a case shows little more than what it tests. Many cases come in
 * pairs around a limit, such as a slide title of 120 letters that passes and one of 121 that does
 * not.
 */
import { expect, test } from 'vitest'
import { assertValidOfficeSpec } from './validate-spec.ts'

const text = (length: number) => 'a'.repeat(length)
const word = (...blocks: unknown[]) => ({ format: 'docx', title: 'T', blocks })
/**
 * The fragment is spread last, so a case can replace the title 'T' as well as add fields.
 */
const deck = (slide: object) => ({ format: 'pptx', slides: [{ title: 'T', ...slide }] })
/**
 * One column and one row by default. A case that changes the number of columns must change the
 * rows too, since their widths have to agree.
 */
const sheet = (more: object) => ({ name: 'S', columns: [{ header: 'H' }], rows: [[1]], ...more })
const workbook = (...sheets: object[]) => ({ format: 'xlsx', sheets: sheets.map(sheet) })
/**
 * Puts the formula in the single cell of sheet "S", which is why refusals name that sheet and why
 * 'S' is the one name that such a formula can refer to.
 */
const formula = (formula: string) => workbook({ rows: [[{ formula }]] })

// The dense slides come to exactly 16 lines: 1440 letters at 90 a line, or eight bullets that
// count two each, one for the text and one for the gap. The long formula has a bracket inside a
// string and another inside a sheet name, and neither may count towards the balance. It also names
// sheets that come later in the workbook.
test.each([
  word(),
  word({ type: 'table', headers: ['A'], rows: [] }, { type: 'table', headers: [''], rows: [[undefined]] }),
  word({ type: 'paragraph', text: '' }),
  deck({ title: text(120), body: text(1440) }),
  deck({ bullets: Array(8).fill(text(72)), speakerNotes: text(10_000) }),
  deck({ bullets: Array(8).fill('売'.repeat(36)) }),
  workbook({ rows: [[null], [true], [''], [1.5]], totals: [{ formula: ' =sum($A$2:A5) ' }] }),
  workbook(
    { rows: [[{ formula: `IF(data!B2="say ""hi"" :)", 'Q1 (draft'!A1 * 1E5, true)` }]] },
    { name: 'Data' },
    { name: 'Q1 (draft' },
  ),
  workbook(
    { name: 'Übersicht', rows: [[{ formula: `übersicht!A2 + '2026 年 "A"'!A2` }]] },
    { name: '2026 年 "A"' },
  ),
  formula(`"it's" & "Ada's"`),
])('a spec at the edge of the rules passes (%#)', spec => {
  expect(() => assertValidOfficeSpec(spec)).not.toThrow()
})

// The size cases go just over 500,000 characters: 25 paragraphs of 20,000 and the title "T" make
// 500,001, and 250 cells of 2000 with the sheet name and the header make 500,002. In the deck of
// three slides the first and last need 17 lines, and one refusal must name both. The sheet named
// `a"` makes sure that a quote mark in a name does not open a string that would hide the function
// after it.
test.each([
  [null, 'An Office specification is required.'],
  [{ format: 'pdf' }, 'Office format must be DOCX, PPTX, or XLSX.'],
  [{ ...word(), title: '  ' }, 'Word title must contain between 1 and 500 safe characters.'],
  [{ ...word(), author: 'a\0' }, 'Word author must contain at most 200 safe characters.'],
  [word({ type: 'paragraph' }), 'Word paragraph must contain at most 20000 safe characters.'],
  [word({ type: 'heading', text: 'H', level: 4 }), 'Word heading level must be 1, 2, or 3.'],
  [word({ type: 'bullets', items: [] }), 'Word lists must contain between 1 and 100 items.'],
  [word({ type: 'table', headers: ['A', 'B'], rows: [['1']] }), 'Every Word table row must match the header'],
  [word({ type: 'image' }), 'Word block type is not supported.'],
  [word(...Array(25).fill({ type: 'paragraph', text: text(20_000) })), 'Word document content is too large.'],
  [deck({ title: text(301) }), 'PowerPoint slide title must contain between 1 and 300'],
  [deck({ title: text(121) }), 'PowerPoint content slide titles must stay under 120 characters.'],
  [deck({ layout: 'title', title: text(101) }), 'PowerPoint title slide titles must stay under 100'],
  [deck({ layout: 'section', subtitle: text(200), body: text(101) }), 'supporting copy under 300'],
  [
    { format: 'pptx', slides: [1441, 1, 1441].map((length, at) => ({ title: `${at}`, body: text(length) })) },
    'PowerPoint slide content is too dense on "0", "2". Split it',
  ],
  [deck({ bullets: Array(9).fill('a') }), 'too dense'],
  [deck({ bullets: Array(8).fill('売'.repeat(37)) }), 'too dense'],
  [workbook({ name: 'a/b' }), 'Sheet name "a/b" may not contain [ ] : * ? / \\ or start'],
  [workbook({ name: 'history' }), 'Excel keeps the sheet name "history" for itself. Choose another.'],
  [workbook({ name: 'Data' }, { name: 'data ' }), 'Sheet name "data " is used more than once.'],
  [workbook({ name: 'a b' }, { name: 'a\x01b' }), 'is used more than once.'],
  [workbook({ totals: [1, 2] }), 'The totals row in sheet "S" must have exactly one cell per column (1).'],
  [workbook({ rows: [[Number.NaN]] }), 'Sheet "S" contains a non-finite number.'],
  [workbook({ rows: [[{ value: 1 }]] }), 'Sheet "S" contains a cell that is not text'],
  [workbook({ rows: Array(250).fill([text(2000)]) }), 'Spreadsheet content is too large.'],
  [formula(' = '), 'Sheet "S" formulas must contain between 1 and 512 characters.'],
  [formula('SUM(A:A)'), 'Sheet "S" formula uses A, which is not in the supported function set (ABS, AND, '],
  [formula('indirect("A1")'), 'uses INDIRECT'],
  [formula('LOG10(A1)'), 'uses LOG10'],
  [formula('[Book]Data!A1'), 'Sheet "S" formula "[Book]Data!A1" contains unsupported characters.'],
  [formula("cmd|'/c calc'!A1"), 'contains unsupported characters'],
  [workbook({ name: 'a"', rows: [[{ formula: `'a"'!A1 & WEBSERVICE(A2) & 'a"'!A1` }]] }), 'uses WEBSERVICE'],
  [formula('SUM(Ü)'), 'contains unsupported characters'],
  [formula("'S!A1"), 'has an invalid sheet reference'],
  [formula('Prices!A1'), 'names "Prices", which is no sheet of this workbook'],
  [formula('SUM(A1:A2'), 'Sheet "S" formula "SUM(A1:A2" has unbalanced parentheses.'],
  [formula('1) + (2'), 'has unbalanced parentheses'],
])('a spec is refused (%#)', (spec, sentence) => {
  // The code has to match exactly, the message only in part, so a case can quote the telling piece
  // of a long sentence.
  const refusal = expect.objectContaining({
    code: 'invalid_spec',
    message: expect.stringContaining(sentence),
  })
  expect(() => assertValidOfficeSpec(spec)).toThrow(refusal)
})
