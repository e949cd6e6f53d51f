import { ACCENT_COLOR, BODY_COLOR, BORDER_COLOR, LIGHT_ACCENT } from '../house-style.ts'
import { element, SPREADSHEET_NAMESPACE, xmlPart } from './xml-part.ts'

/** "general" is built in. Ids from 164 on are the workbook's own to define. */
const NUM_FMTS = [
  { name: 'general', id: 0 },
  { name: 'integer', id: 164, code: '#,##0' },
  { name: 'decimal', id: 165, code: '#,##0.00' },
  { name: 'currency', id: 166, code: '"$"#,##0.00' },
  { name: 'percent', id: 167, code: '0.0%' },
  { name: 'date', id: 168, code: 'yyyy-mm-dd' },
  // Excel shows truth values as words by itself, LibreOffice as 1 and 0.
  { name: 'boolean', id: 169, code: '"TRUE";"TRUE";"FALSE"' },
  { name: 'preciseDecimal', id: 170, code: '#,##0.00##' },
  { name: 'precisePercent', id: 171, code: '0.0##%' },
] as const

export type NumberFormat = (typeof NUM_FMTS)[number]['name']

/** A cell names its style by an index: the default, the header, then each number format for body and for totals. */
export const HEADER_XF = 1
const BODY_XF_BASE = 2
const TOTAL_XF_BASE = BODY_XF_BASE + NUM_FMTS.length

export function stylesOfFormat(format: NumberFormat): { body: number; totals: number } {
  const position = NUM_FMTS.findIndex(({ name }) => name === format)
  return { body: BODY_XF_BASE + position, totals: TOTAL_XF_BASE + position }
}

export function stylesXml(): string {
  const ownFormats = NUM_FMTS.filter(format => 'code' in format)
  return xmlPart('styleSheet', { xmlns: SPREADSHEET_NAMESPACE }, [
    counted(
      'numFmts',
      ownFormats.map(({ id, code }) => element('numFmt', { numFmtId: id, formatCode: code })),
    ),
    counted('fonts', [font(BODY_COLOR, 'regular'), font('FFFFFF', 'bold'), font(BODY_COLOR, 'bold')]),
    // Excel takes the first two fills for these, whatever they say.
    counted('fills', [
      fill('none'),
      fill('gray125'),
      fill('solid', ACCENT_COLOR),
      fill('solid', LIGHT_ACCENT),
    ]),
    counted('borders', [
      '<border><left/><right/><top/><bottom/><diagonal/></border>',
      thinBorder(BORDER_COLOR),
      thinBorder(ACCENT_COLOR),
    ]),
    counted('cellStyleXfs', ['<xf numFmtId="0" fontId="0" fillId="0" borderId="0"/>']),
    counted('cellXfs', [
      cellStyle({}),
      cellStyle({ fontId: 1, fillId: 2, borderId: 1 }),
      ...NUM_FMTS.map(({ id }) => cellStyle({ numFmtId: id, borderId: 1 })),
      ...NUM_FMTS.map(({ id }) => cellStyle({ numFmtId: id, fontId: 2, fillId: 3, borderId: 2 })),
    ]),
    counted('cellStyles', ['<cellStyle name="Normal" xfId="0" builtinId="0"/>']),
  ])
}

const counted = (name: string, items: string[]) => element(name, { count: items.length }, items)

const color = (name: string, rgb: string) => element(name, { rgb: `FF${rgb}` })

const font = (rgb: string, weight: 'regular' | 'bold') =>
  `<font>${weight === 'bold' ? '<b/>' : ''}<sz val="11"/>${color('color', rgb)}<name val="Calibri"/></font>`

const fill = (patternType: string, rgb?: string) =>
  element('fill', {}, element('patternFill', { patternType }, rgb && color('fgColor', rgb)))

function thinBorder(top: string): string {
  const side = (name: string, rgb = BORDER_COLOR) => element(name, { style: 'thin' }, color('color', rgb))
  return element('border', {}, [side('left'), side('right'), side('top', top), side('bottom'), '<diagonal/>'])
}

function cellStyle({ numFmtId = 0, fontId = 0, fillId = 0, borderId = 0 }): string {
  const unlessDefault = (id: number) => (id === 0 ? undefined : 1)
  const attributes = {
    numFmtId,
    fontId,
    fillId,
    borderId,
    xfId: 0,
    applyNumberFormat: unlessDefault(numFmtId),
    applyFont: unlessDefault(fontId),
    applyFill: unlessDefault(fillId),
    applyBorder: unlessDefault(borderId),
    applyAlignment: unlessDefault(borderId),
  }
  // Or a text of several lines, and one longer than the widest column, would be cut off by the next cell.
  return element('xf', attributes, borderId === 0 ? '' : '<alignment vertical="top" wrapText="1"/>')
}
