import { attributeNamed, decodeCharacters, elementsNamed } from './xml-scan.ts'

/** The serial of 9999-12-31. */
const MAX_DATE_SERIAL = 2_958_465
const DAY_SECONDS = 86_400

const numberFormats = elementsNamed('numFmt')
const cellStyleLists = elementsNamed('cellXfs')
const cellStyles = elementsNamed('xf')
const workbookProperties = elementsNamed('workbookPr')
const formatId = attributeNamed('numFmtId')
const formatCode = attributeNamed('formatCode')
const date1904 = attributeNamed('date1904')

/** A workbook keeps a date as a number of days; only the cell's style tells it from any other number. */
export function dateStyleIndexes(styles: string): Set<number> {
  const customIsDate = new Map<number, boolean>()
  for (const format of numberFormats(styles)) {
    customIsDate.set(Number(formatId(format)), isDateCode(decodeCharacters(formatCode(format) ?? '')))
  }
  const isDateFormat = (id: number) =>
    customIsDate.get(id) ?? ((id >= 14 && id <= 22) || (id >= 45 && id <= 47))
  const [list] = cellStyleLists(styles)
  const ids = [...cellStyles(list?.content ?? '')].map(style => Number(formatId(style) ?? 0))
  return new Set(ids.flatMap((id, index) => (isDateFormat(id) ? [index] : [])))
}

/** Quoted literals, bracketed sections such as [Red] and escaped characters are no part of a date. */
const isDateCode = (code: string): boolean => /[ymdhs]/i.test(code.replace(/"[^"]*"|\[[^\]]*\]?|\\./g, ''))

export function countsFrom1904(workbook: string): boolean {
  const [properties] = workbookProperties(workbook)
  return properties !== undefined && /^(1|true)$/.test(date1904(properties) ?? '')
}

export function excelSerialToIso(serial: number, from1904: boolean): string | undefined {
  if (!(serial >= 0 && serial <= MAX_DATE_SERIAL)) return undefined
  const seconds = Math.round(serial * DAY_SECONDS)
  const days = Math.floor(seconds / DAY_SECONDS)
  // The 1900 system counts a 29 February 1900, its day 60, which never was.
  const epoch = from1904 ? Date.UTC(1904, 0, 1) : Date.UTC(1899, 11, days > 60 ? 30 : 31)
  const [date = '', clock = ''] = new Date(epoch + seconds * 1000).toISOString().split('T')
  if (seconds % DAY_SECONDS === 0) return date
  const time = clock.slice(0, seconds % 60 === 0 ? 5 : 8)
  return days === 0 && !from1904 ? time : `${date} ${time}`
}
