import { attributeNamed, decodeCharacters, elementsNamed } from './xml-scan.ts'

/** The serial of 9999-12-31. */
const MAX_DATE_SERIAL = 2_958_465
const DAY_SECONDS = 86_400
const UNIT_SECONDS: Record<string, number> = { h: 3600, m: 60, s: 1 }

const numberFormats = elementsNamed('numFmt')
const cellStyleLists = elementsNamed('cellXfs')
const cellStyles = elementsNamed('xf')
const workbookProperties = elementsNamed('workbookPr')
const formatId = attributeNamed('numFmtId')
const formatCode = attributeNamed('formatCode')
const date1904 = attributeNamed('date1904')

/** How a cell shows its number of days. Elapsed time, unlike the time of a day, may be 39:30 hours. */
interface DayStyle {
  kind: 'date' | 'time' | 'elapsed'
  /** The letters of its units, each once, such as "hm". */
  units: string
}

/** Of a postcode or an article number: zeros fill it up to so many digits. */
interface CodeStyle {
  kind: 'code'
  digits: number
}

export type NumberStyle = DayStyle | CodeStyle

/** By the style's index. A workbook keeps dates, times and codes as numbers: only a cell's style tells them apart. */
export function numberStyles(styles: string): Map<number, NumberStyle> {
  const byFormat = new Map<number, NumberStyle | undefined>()
  for (const format of numberFormats(styles)) {
    const code = decodeCharacters(formatCode(format) ?? '')
    byFormat.set(Number(formatId(format)), codeStyleOf(code) ?? dayStyleOf(code))
  }
  const [list] = cellStyleLists(styles)
  const byIndex = new Map<number, NumberStyle>()
  for (const [index, cellStyle] of [...cellStyles(list?.content ?? '')].entries()) {
    const id = Number(formatId(cellStyle) ?? 0)
    if (!byFormat.has(id)) byFormat.set(id, dayStyleOf(builtInCode(id)))
    const style = byFormat.get(id)
    if (style) byIndex.set(index, style)
  }
  return byIndex
}

function builtInCode(id: number): string {
  if (id === 46) return '[h]:mm:ss'
  if ((id >= 18 && id <= 21) || id === 32 || id === 33 || id === 45 || id === 47) return 'h:mm:ss'
  // From 27 on they are East Asian.
  return (id >= 14 && id <= 22) || (id >= 27 && id <= 36) || (id >= 50 && id <= 58) ? 'yyyy-mm-dd' : ''
}

/** The bound keeps a hostile file from making megabytes of each cell. */
const codeStyleOf = (code: string): CodeStyle | undefined =>
  /^0{2,30}$/.test(code) ? { kind: 'code', digits: code.length } : undefined

/**
 * Quoted literals, escaped characters, sections such as [Red], and what follows "_" and "*", which only leave room, are no
 * part of a date; [h] is elapsed time.
 */
function dayStyleOf(code: string): DayStyle | undefined {
  const bare = code.toLowerCase().replace(/"[^"]*"|[\\_*].|\[(?!(?:h+|m+|s+)\])[^\]]*\]?/g, '')
  const units = [...new Set(bare.match(/[ymdhs]/g))].join('')
  if (!units) return undefined
  if (bare.includes('[')) return { kind: 'elapsed', units }
  return { kind: /[yd]|^m$/.test(units) ? 'date' : 'time', units }
}

export function countsFrom1904(workbook: string): boolean {
  const [properties] = workbookProperties(workbook)
  return properties !== undefined && /^(1|true)$/.test(date1904(properties) ?? '')
}

/** Undefined for a number that the style does not suit. */
export function styledText(number: number, style: NumberStyle, from1904: boolean): string | undefined {
  if (style.kind !== 'code') return dayText(number, style, from1904)
  return number >= 0 && Number.isSafeInteger(number) ? String(number).padStart(style.digits, '0') : undefined
}

/** Undefined for a number that is no date. */
function dayText(serial: number, { kind, units }: DayStyle, from1904: boolean): string | undefined {
  if (Math.abs(serial) > MAX_DATE_SERIAL) return undefined
  const seconds = Math.round(serial * DAY_SECONDS)
  if (kind === 'elapsed' || (kind === 'time' && seconds < 0)) return elapsedText(seconds, units)
  if (seconds < 0) return undefined
  const days = Math.floor(seconds / DAY_SECONDS)
  // The 1900 system counts a 29 February 1900, its day 60, which never was.
  const epoch = from1904 ? Date.UTC(1904, 0, 1) : Date.UTC(1899, 11, days > 60 ? 30 : 31)
  const [date = '', clock = ''] = new Date(epoch + seconds * 1000).toISOString().split('T')
  const time = clock.slice(0, seconds % 60 === 0 ? 5 : 8)
  if (kind === 'time' && days === 0) return time
  if (seconds % DAY_SECONDS === 0) return date
  return days === 0 && !from1904 ? time : `${date} ${time}`
}

/** The first unit takes all that it can: "39:30" in hours and minutes is "2370" in minutes. */
function elapsedText(seconds: number, units: string): string {
  let rest = Math.abs(seconds)
  const counts = Array.from(units, (unit, index) => {
    const length = UNIT_SECONDS[unit] ?? DAY_SECONDS
    const count = Math.floor(rest / length)
    rest %= length
    return String(count).padStart(index && 2, '0')
  })
  return (seconds < 0 ? '-' : '') + counts.join(':')
}
