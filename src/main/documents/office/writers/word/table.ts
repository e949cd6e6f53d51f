import {
  BorderStyle,
  ShadingType,
  Table,
  TableCell,
  TableLayoutType,
  TableRow,
  VerticalAlignTable,
  WidthType,
} from 'docx'
import { sumOf } from '../../spec/field-rules.ts'
import type { WordTable } from '../../spec/office-spec.ts'
import { BODY_COLOR, BORDER_COLOR, LIGHT_ACCENT } from '../house-style.ts'
import { isRightToLeft } from '../right-to-left.ts'
import { paragraph } from './runs.ts'
import { TEXT_WIDTH_DXA as TABLE_WIDTH_DXA } from './styles.ts'

const CHAR_WIDTH_DXA = 110
const CELL_HORIZONTAL_PADDING_DXA = 280

const CELL_MARGINS = { top: 100, bottom: 100, left: 120, right: 120 }
const LINE = { style: BorderStyle.SINGLE, size: 4, color: BORDER_COLOR }
const HEADER_SHADING = { type: ShadingType.CLEAR, fill: LIGHT_ACCENT }
const HEADER_RUN = { bold: true, color: BODY_COLOR }

const dxa = (size: number) => ({ size, type: WidthType.DXA })

export function buildTable(table: WordTable): Table {
  const widths = columnWidths(table)
  const row = (texts: WordTable['rows'][number], isHeader: boolean) =>
    new TableRow({
      tableHeader: isHeader || undefined,
      cantSplit: true,
      children: widths.map((width, column) => cell(texts[column] ?? '', width, isHeader)),
    })
  return new Table({
    width: dxa(TABLE_WIDTH_DXA),
    indent: dxa(120),
    columnWidths: widths,
    layout: TableLayoutType.FIXED,
    visuallyRightToLeft: isRightToLeft(table.headers.join(' ')) || undefined,
    margins: CELL_MARGINS,
    borders: {
      top: LINE,
      bottom: LINE,
      left: LINE,
      right: LINE,
      insideHorizontal: LINE,
      insideVertical: LINE,
    },
    rows: [row(table.headers, true), ...table.rows.map(texts => row(texts, false))],
  })
}

function cell(text: string, width: number, isHeader: boolean): TableCell {
  return new TableCell({
    width: dxa(width),
    margins: CELL_MARGINS,
    verticalAlign: VerticalAlignTable.CENTER,
    shading: isHeader ? HEADER_SHADING : undefined,
    children: [paragraph(text, { spacing: { before: 0, after: 0, line: 252 } }, isHeader ? HEADER_RUN : {})],
  })
}

/**
 * Each column first gets room for its longest word, so that no date or address wraps inside itself. What is left of
 * the table's width is shared out by the length of the columns' texts.
 */
function columnWidths({ headers, rows }: WordTable): number[] {
  const columns = headers.map((header, column) => {
    const texts = [header, ...rows.map(row => row[column] ?? '')]
    const longestWord = longest(texts.flatMap(text => text.split(/\s+/)))
    return {
      minimum: Math.min(TABLE_WIDTH_DXA / 2, longestWord * CHAR_WIDTH_DXA + CELL_HORIZONTAL_PADDING_DXA),
      weight: Math.min(60, Math.max(8, longest(texts))),
    }
  })
  const most = widestColumn(columns.map(({ minimum }) => minimum))
  for (const column of columns) column.minimum = Math.min(column.minimum, most)
  const flexible = TABLE_WIDTH_DXA - sumOf(columns, ({ minimum }) => minimum)
  const weights = sumOf(columns, ({ weight }) => weight)
  const allButLast = columns
    .slice(0, -1)
    .map(({ minimum, weight }) => minimum + Math.floor((flexible * weight) / weights))
  return [...allButLast, TABLE_WIDTH_DXA - sumOf(allButLast, width => width)]
}

/**
 * How wide a column may be so that all fit: only the widest give way, or a long address would break the words of every
 * other column.
 */
function widestColumn(minimums: number[]): number {
  let left = TABLE_WIDTH_DXA
  for (const [index, minimum] of minimums.toSorted((a, b) => a - b).entries()) {
    const share = Math.floor(left / (minimums.length - index))
    if (minimum > share) return share
    left -= minimum
  }
  return TABLE_WIDTH_DXA
}

const longest = (texts: string[]): number => texts.reduce((most, { length }) => Math.max(most, length), 0)
