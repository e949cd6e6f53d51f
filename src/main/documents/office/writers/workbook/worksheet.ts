import { normalizeFormula, QUOTED } from '../../spec/formulas.ts'
import { estimateLines } from '../../spec/line-estimate.ts'
import type { SheetSpec, SpreadsheetCell } from '../../spec/office-spec.ts'
import { isRightToLeft } from '../right-to-left.ts'
import { escapeXml } from '../xml-text.ts'
import { type Column, cellFormat, columnLetter, expectedText, layOutColumns } from './columns.ts'
import { readTexts } from './read-texts.ts'
import type { SharedStrings } from './shared-strings.ts'
import { HEADER_XF, stylesOfFormat } from './styles.ts'
import { element, SPREADSHEET_NAMESPACE, xmlPart } from './xml-part.ts'

const FROZEN_HEADER = '<pane ySplit="1" topLeftCell="A2" activePane="bottomLeft" state="frozen"/>'

/** In points. Excel takes no higher row than the second. */
const ROW_HEIGHT = 15.5
const MAX_ROW_HEIGHT = 409

/** How many characters a page holds upright, and how many across at half their size. A wider sheet takes several. */
const UPRIGHT_WIDTH = 90
const WIDEST_PAGE = 280

export function worksheetXml(spec: SheetSpec, isFirst: boolean, strings: SharedStrings): string {
  const sheet = readTexts(spec)
  const columns = layOutColumns(sheet)
  const headers = sheet.columns.map(({ header }) => header)
  const rows = [
    { kind: 'header' as const, cells: headers },
    ...sheet.rows.map(cells => ({ kind: 'body' as const, cells })),
    ...(sheet.totals ? [{ kind: 'totals' as const, cells: sheet.totals }] : []),
  ].map(({ kind, cells }, index) => {
    const number = index + 1
    const cellXml = (column: Column, at: number) => {
      const cell = cells[at] ?? null
      const style = kind === 'header' ? HEADER_XF : stylesOfFormat(cellFormat(cell, column, kind))[kind]
      return `<c r="${column.letters}${number}" s="${style}"${restOfCell(cell, strings)}`
    }
    return element('row', { r: number, ht: heightOf(cells, columns) }, columns.map(cellXml))
  })
  const view = element(
    'sheetView',
    {
      workbookViewId: 0,
      tabSelected: isFirst ? 1 : undefined,
      rightToLeft: isRightToLeft(headers.join(' ')) ? 1 : undefined,
    },
    FROZEN_HEADER,
  )
  const width = columns.reduce((sum, column) => sum + column.width, 0)
  const isOnePage = width <= WIDEST_PAGE
  return xmlPart('worksheet', { xmlns: SPREADSHEET_NAMESPACE }, [
    isOnePage ? element('sheetPr', {}, element('pageSetUpPr', { fitToPage: 1 })) : '',
    element('dimension', { ref: `A1:${columnLetter(columns.length - 1)}${rows.length}` }),
    element('sheetViews', {}, view),
    element('sheetFormatPr', { defaultRowHeight: ROW_HEIGHT }),
    element(
      'cols',
      {},
      columns.map(({ width }, at) => element('col', { min: at + 1, max: at + 1, width, customWidth: 1 })),
    ),
    element('sheetData', {}, rows),
    element('pageSetup', {
      orientation: width > UPRIGHT_WIDTH ? 'landscape' : 'portrait',
      // As many pages below one another as the rows need.
      fitToHeight: isOnePage ? 0 : undefined,
    }),
  ])
}

/** Absent for a row of one line. Not every program finds the height by itself before somebody edits the row. */
function heightOf(cells: readonly SpreadsheetCell[], columns: readonly Column[]): number | undefined {
  const lines = columns.map(({ type, width }, at) => {
    const text = expectedText(cells[at] ?? null, type)
    return text ? estimateLines(text, width) : 1
  })
  const most = Math.max(...lines)
  return most > 1 ? Math.min(MAX_ROW_HEIGHT, most * ROW_HEIGHT) : undefined
}

/** What follows the reference and the style in a cell's start tag, up to the cell's end. */
function restOfCell(cell: SpreadsheetCell, strings: SharedStrings): string {
  if (cell === null) return '/>'
  if (typeof cell === 'boolean') return ` t="b"><v>${Number(cell)}</v></c>`
  if (typeof cell === 'number') return `><v>${cell}</v></c>`
  // Without a value: the program that opens the workbook computes it.
  if (typeof cell !== 'string') return `><f>${escapeXml(storedFormula(cell.formula))}</f></c>`
  return ` t="s"><v>${strings.intern(cell)}</v></c>`
}

/** "Q1" or "Q1:Q4" before an exclamation mark. What follows one is a cell, also in "Q1!A1:Q1!B2". */
const BARE_SHEETS = /(?<![\w$!])[\p{L}_][\p{L}\p{M}\p{N}_.:]*(?=!)/gu

function storedFormula(formula: string): string {
  const isQuoted = (index: number) => index % 2 === 1
  const stored = (piece: string) =>
    piece
      // Excel may call a file damaged in which a bare sheet name also reads as a cell, as "Q1" does.
      .replace(BARE_SHEETS, "'$&'")
      // A function that is younger than the file format is computed only when it is stored with this prefix.
      .replace(/\bCONCAT *\(/gi, '_xlfn.CONCAT(')
  return normalizeFormula(formula)
    .split(QUOTED)
    .map((piece, index) => (isQuoted(index) ? piece : stored(piece)))
    .join('')
}
