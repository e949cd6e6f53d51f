/*
 * Turns headers and rows into a Word table as wide as the page's text. The column layout is
 * settled first, because every cell needs the font size and the width that it yields. Each text
 * then goes through the paragraph builder, which sees to line breaks, links and the direction of
 * writing.
 */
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
import type { WordTable } from '../../spec/office-spec.ts'
import { BODY_COLOR, BORDER_COLOR, LIGHT_ACCENT } from '../house-style.ts'
import { isRightToLeft } from '../right-to-left.ts'
import { paragraph } from './runs.ts'
import { TEXT_WIDTH_DXA as TABLE_WIDTH_DXA } from './styles.ts'
import { layOutColumns } from './table-columns.ts'

/**
 * Left and right add up to the 240 that the column layout reserves as margins: if they grow here
 * alone, words may break.
 */
const CELL_MARGINS = { top: 100, bottom: 100, left: 120, right: 120 }
const LINE = { style: BorderStyle.SINGLE, size: 4, color: BORDER_COLOR }
const HEADER_SHADING = { type: ShadingType.CLEAR, fill: LIGHT_ACCENT }
const HEADER_RUN = { bold: true, color: BODY_COLOR }

const dxa = (size: number) => ({ size, type: WidthType.DXA })

export function buildTable(table: WordTable): Table {
  const { fontSize, widths } = layOutColumns(table)
  // The widths set the number of cells: a short row is filled up with empty ones, and surplus
  // texts are dropped.
  const row = (texts: WordTable['rows'][number], isHeader: boolean) =>
    new TableRow({
      tableHeader: isHeader || undefined,
      cantSplit: true,
      children: widths.map((width, column) => cell(texts[column] ?? '', width, fontSize, isHeader)),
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

/**
 * An undefined size leaves the document's default in force, and the zero spacing cancels the 160
 * that otherwise follows a paragraph.
 */
function cell(text: string, width: number, size: number | undefined, isHeader: boolean): TableCell {
  const look = { ...(isHeader && HEADER_RUN), size }
  return new TableCell({
    width: dxa(width),
    margins: CELL_MARGINS,
    verticalAlign: VerticalAlignTable.CENTER,
    shading: isHeader ? HEADER_SHADING : undefined,
    children: [paragraph(text, { spacing: { before: 0, after: 0, line: 252 } }, look)],
  })
}
