/*
 * Builds a whole XLSX workbook in memory: XML parts, zipped into one byte array. The worksheets
 * are written first and collect their texts in one shared table, which is turned into XML only
 * after the last of them. One list of parts then feeds both the content types and the workbook's
 * relationships, and its order fixes the ids by which the workbook finds its sheets.
 */
import { zipSync } from 'fflate'
import type { SpreadsheetSpec } from '../../spec/office-spec.ts'
import { authorOf } from '../house-style.ts'
import { escapeXml } from '../xml-text.ts'
import { SharedStrings } from './shared-strings.ts'
import { stylesXml } from './styles.ts'
import { worksheetXml } from './worksheet.ts'
import { element, SPREADSHEET_NAMESPACE, xmlPart } from './xml-part.ts'

const PACKAGE_SCHEMAS = 'http://schemas.openxmlformats.org/package/2006'
const OFFICE_RELATIONSHIPS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'
const PACKAGE_TYPES = 'application/vnd.openxmlformats-package'
const SPREADSHEET_TYPES = 'application/vnd.openxmlformats-officedocument.spreadsheetml'

/** A file in the folder "xl". Its kind names both its content type and the workbook's relationship to it. */
interface WorkbookPart {
  kind: 'worksheet' | 'styles' | 'sharedStrings'
  /**
   * Relative to "xl", as the workbook's relationships need it; the content types and the zip
   * entries put the folder in front.
   */
  path: string
  xml: string
}

export function generateXlsx(spec: SpreadsheetSpec): Uint8Array {
  const strings = new SharedStrings()
  const worksheets = spec.sheets.map(
    (sheet, index): WorkbookPart => ({
      kind: 'worksheet',
      path: `worksheets/sheet${index + 1}.xml`,
      xml: worksheetXml(sheet, index === 0, strings),
    }),
  )
  const styles: WorkbookPart = { kind: 'styles', path: 'styles.xml', xml: stylesXml() }
  // Has to come after the worksheets, which add their texts to the table as they are built:
  // written earlier, it would lack the texts that their cells point to.
  const sharedStrings: WorkbookPart = {
    kind: 'sharedStrings',
    path: 'sharedStrings.xml',
    xml: strings.toXml(),
  }
  // The sheets come first, so that a sheet's number is also that of its relationship.
  const parts = [...worksheets, styles, sharedStrings]

  // The order of the zip entries differs from that of the parts, which does no harm: the ids come
  // from the parts alone.
  const files = {
    '[Content_Types].xml': contentTypesXml(parts),
    '_rels/.rels': relationshipsXml([
      { Type: `${OFFICE_RELATIONSHIPS}/officeDocument`, Target: 'xl/workbook.xml' },
      { Type: `${PACKAGE_SCHEMAS}/relationships/metadata/core-properties`, Target: 'docProps/core.xml' },
    ]),
    'docProps/core.xml': corePropsXml(spec),
    'xl/workbook.xml': workbookXml(spec),
    'xl/_rels/workbook.xml.rels': relationshipsXml(
      parts.map(({ kind, path }) => ({ Type: `${OFFICE_RELATIONSHIPS}/${kind}`, Target: path })),
    ),
    ...Object.fromEntries([styles, ...worksheets, sharedStrings].map(({ path, xml }) => [`xl/${path}`, xml])),
  }
  const entries = Object.entries(files).map(([name, xml]) => [name, Buffer.from(xml)] as const)
  return zipSync(Object.fromEntries(entries), { level: 6 })
}

/**
 * The defaults go by file extension and cover the relationship files; every other part is
 * overridden by its absolute name, which starts with a slash.
 */
function contentTypesXml(parts: WorkbookPart[]): string {
  const override = (PartName: string, ContentType: string) => element('Override', { PartName, ContentType })
  return xmlPart('Types', { xmlns: `${PACKAGE_SCHEMAS}/content-types` }, [
    element('Default', { Extension: 'rels', ContentType: `${PACKAGE_TYPES}.relationships+xml` }),
    element('Default', { Extension: 'xml', ContentType: 'application/xml' }),
    override('/xl/workbook.xml', `${SPREADSHEET_TYPES}.sheet.main+xml`),
    ...parts.map(({ kind, path }) => override(`/xl/${path}`, `${SPREADSHEET_TYPES}.${kind}+xml`)),
    override('/docProps/core.xml', `${PACKAGE_TYPES}.core-properties+xml`),
  ])
}

/**
 * Ids follow the position, from rId1 on. The workbook counts on this when it refers to its sheets.
 */
function relationshipsXml(relationships: { Type: string; Target: string }[]): string {
  return xmlPart(
    'Relationships',
    { xmlns: `${PACKAGE_SCHEMAS}/relationships` },
    relationships.map((relationship, index) =>
      element('Relationship', { Id: `rId${index + 1}`, ...relationship }),
    ),
  )
}

function corePropsXml(spec: SpreadsheetSpec): string {
  const namespaces = {
    'xmlns:cp': `${PACKAGE_SCHEMAS}/metadata/core-properties`,
    'xmlns:dc': 'http://purl.org/dc/elements/1.1/',
  }
  // A title that is missing or blank gives way to the first sheet's name, so there has to be at
  // least one sheet.
  return xmlPart('cp:coreProperties', namespaces, [
    element('dc:title', {}, escapeXml(spec.title?.trim() || spec.sheets[0].name)),
    element('dc:creator', {}, escapeXml(authorOf(spec))),
  ])
}

function workbookXml({ sheets }: SpreadsheetSpec): string {
  const tabs = sheets.map(({ name }, index) =>
    element('sheet', { name, sheetId: index + 1, 'r:id': `rId${index + 1}` }),
  )
  // Repeats the first row on each printed page. Here sheets count from 0, unlike in sheetId, and a
  // quote inside a name is doubled: Bob's becomes 'Bob''s'!$1:$1.
  const headerRows = sheets.map(({ name }, index) =>
    element(
      'definedName',
      { name: '_xlnm.Print_Titles', localSheetId: index },
      escapeXml(`'${name.replaceAll("'", "''")}'!$1:$1`),
    ),
  )
  // Formula cells are stored without results, so fullCalcOnLoad asks the program that opens the
  // workbook to compute them all.
  return xmlPart('workbook', { xmlns: SPREADSHEET_NAMESPACE, 'xmlns:r': OFFICE_RELATIONSHIPS }, [
    element('sheets', {}, tabs),
    element('definedNames', {}, headerRows),
    element('calcPr', { calcId: 191_029, fullCalcOnLoad: 1 }),
  ])
}
