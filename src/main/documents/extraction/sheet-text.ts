import { numberedParts, type OfficePackage } from './office-package.ts'
import { countsFrom1904, type NumberStyle, numberStyles, styledText } from './sheet-number-styles.ts'
import { cellText } from './table-row.ts'
import {
  attributeNamed,
  decodeCharacters,
  elementsNamed,
  textOf,
  without,
  type XmlElement,
} from './xml-scan.ts'

/** The index of column XFD, the last that a sheet can have. */
const LAST_COLUMN = 16_383

const sharedItems = elementsNamed('si')
const rows = elementsNamed('row')
const cells = elementsNamed('c')
const values = elementsNamed('v')
const texts = elementsNamed('t')
const formulas = elementsNamed('f')
const readings = elementsNamed('rPh')
const cellType = attributeNamed('t')
const cellStyle = attributeNamed('s')
const cellReference = attributeNamed('r')

interface Workbook {
  sharedStrings: string[]
  numberStyles: Map<number, NumberStyle>
  from1904: boolean
}

/** Cell by cell, so that the reader can stop in time: one row may name a long shared text thousands of times. */
export function* sheetText(parts: OfficePackage): Generator<string> {
  const workbook: Workbook = {
    sharedStrings: Array.from(sharedItems(withoutPrefix(parts.get('xl/sharedstrings.xml'))), plainText),
    numberStyles: numberStyles(withoutPrefix(parts.get('xl/styles.xml'))),
    from1904: countsFrom1904(withoutPrefix(parts.get('xl/workbook.xml'))),
  }
  for (const [index, { xml }] of numberedParts(parts, 'xl/worksheets/sheet').entries()) {
    let heading = `\n\n## Sheet ${index + 1}`
    for (const row of rows(withoutPrefix(xml))) {
      let separator = `${heading}\n`
      for (const text of rowTexts(row, workbook)) {
        yield separator + (text ?? '')
        separator = '\t'
        heading = ''
      }
    }
  }
}

/** Some programs write each element with a prefix, as in "<x:row>". */
function withoutPrefix(xml = ''): string {
  const prefix = /<(\w+:)?\w/.exec(xml)?.[1]
  return prefix ? xml.replaceAll(`<${prefix}`, '<').replaceAll(`</${prefix}`, '</') : xml
}

/** By column, with holes where the row has no cell; none at all when every cell is empty. */
function rowTexts(row: XmlElement, workbook: Workbook): (string | undefined)[] {
  const byColumn: string[] = []
  let filled = 0
  for (const cell of cells(row.content)) {
    const column = columnIndexOf(cellReference(cell) ?? '') ?? byColumn.length
    const text = renderCell(cell, workbook)
    filled += (text ? 1 : 0) - (byColumn[column] ? 1 : 0)
    byColumn[column] = text
  }
  return filled > 0 ? byColumn : []
}

function columnIndexOf(reference: string): number | undefined {
  let column = 0
  for (const letter of reference) {
    if (letter < 'A' || letter > 'Z') break
    column = column * 26 + letter.charCodeAt(0) - 64
  }
  return column > 0 && column - 1 <= LAST_COLUMN ? column - 1 : undefined
}

function renderCell(cell: XmlElement, { sharedStrings, numberStyles, from1904 }: Workbook): string {
  const type = cellType(cell)
  if (type === 'inlineStr') return plainText(cell)
  const [result] = values(cell.content)
  const value = decodeCharacters(result?.content ?? '')
  // An empty text can be a formula's result.
  if (value === '' && !(result && type === 'str')) return formulaText(cell)
  if (type === 'b') return String(value === '1')
  if (type === 'str' || type === 'e') return cellText(value)
  const number = Number(value)
  if (type === 's') return sharedStrings[number] ?? ''
  if (!Number.isFinite(number)) return value
  const style = numberStyles.size > 0 && numberStyles.get(Number(cellStyle(cell)))
  return (style && styledText(number, style, from1904)) || formatNumber(number)
}

/** Without the readings that Japanese texts carry for their characters. */
const plainText = ({ content }: XmlElement): string =>
  cellText(textOf(texts(without(content, readings, () => true))))

/** Results are stored only by a program that has computed them, which our own workbooks have not met yet. */
function formulaText(cell: XmlElement): string {
  const formula = textOf(formulas(cell.content)).replaceAll('_xlfn.', '')
  return formula && cellText(`=${formula}`)
}

/**
 * Twelve digits hide the noise of binary fractions, as in 0.30000000000000004. A larger number keeps all digits before
 * its point, and two behind.
 */
function formatNumber(number: number): string {
  const exact = String(number)
  if (exact.length <= 12) return exact
  return String(Number(Math.abs(number) < 1e10 ? number.toPrecision(12) : number.toFixed(2)))
}
