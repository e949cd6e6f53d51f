import { numberedParts, type OfficePackage } from './office-package.ts'
import { rowText } from './table-row.ts'
import { attributeNamed, decodeCharacters, elementsNamed, without, type XmlElement } from './xml-scan.ts'

/** Elements that stand for a character. Without them "100", a tab and "200" would read as one number. */
const CHARACTERS: Record<string, string> = {
  'w:tab': '\t',
  'w:ptab': '\t',
  'w:br': '\n',
  'w:cr': '\n',
  'w:noBreakHyphen': '-',
  // A paragraph's tab stops are also called "w:tab"; taking their list as a whole hides them.
  'w:tabs': '',
  // How the characters beside it are read aloud.
  'w:rt': '',
  // The columns that a cell had before a tracked change.
  'w:tcPrChange': '',
  'w:trPrChange': '',
}
const pieceContents = elementsNamed(
  'w:t',
  'w:sym',
  'w:checkBox',
  'w:ddList',
  'w:gridBefore',
  'w:gridSpan',
  ...Object.keys(CHARACTERS),
)
const value = attributeNamed('w:val')
const symbolFont = attributeNamed('w:font')
const symbolCode = attributeNamed('w:char')
const fieldSettings = elementsNamed('w:checked', 'w:result', 'w:default')
const listEntries = elementsNamed('w:listEntry')
const hiddenContents = elementsNamed('w:pict', 'w:del', 'w:moveFrom')
/** No table in Word has more. */
const MAX_COLUMNS = 63

/**
 * The tags at which a line, a cell, a row or a table ends, or a table starts, and the end of the file. A text box puts
 * paragraphs inside a paragraph, whose own words may stand before it and go on behind it.
 */
const BORDERS = /<\/w:(?:p|tc|tr|tbl)>|<w:(?:tbl|txbxContent)\b|$/g

export function* wordText(parts: OfficePackage): Generator<string> {
  // Its name has a number when Word wrote it in the browser.
  const [main] = numberedParts(parts, 'word/document')
  const xml = withoutHiddenContents(main?.xml ?? '')
  let start = 0
  let cells: Cell[] = []
  let mergedCells: Cell[] = []
  let text = ''
  for (const { 0: border, index } of xml.matchAll(BORDERS)) {
    let line = ''
    for (const element of pieceContents(xml.slice(start, index))) {
      if (element.name === 'w:gridBefore') cells = columnsOf(element)
      else if (element.name === 'w:gridSpan') mergedCells = columnsOf(element).slice(1)
      else line += CHARACTERS[element.name] ?? textOfPiece(element)
    }
    start = index + border.length
    line = line.trim()
    if (line) text += `${line}\n\n`
    if (border === '</w:p>' || border === '<w:txbxContent') continue
    if (border === '</w:tc>') {
      cells.push(text, ...mergedCells)
    } else {
      // A table within a cell has rows of its own.
      yield rowOrParagraphs(text ? [...cells, text] : cells)
      cells = []
    }
    if (border === '</w:tbl>') yield '\n'
    mergedCells = []
    text = ''
  }
}

function textOfPiece(element: XmlElement): string {
  switch (element.name) {
    case 'w:sym':
      // In a symbol font any letter may be a tick, so only its name and the code tell.
      return decodeCharacters(`[${symbolFont(element) ?? ''} ${symbolCode(element)}]`)
    case 'w:checkBox':
      return /^(0|false|off)$/.test(fieldSetting(element)) ? '☐' : '☒'
    case 'w:ddList': {
      const chosen = [...listEntries(element.content)][Number(fieldSetting(element))]
      return decodeCharacters((chosen && value(chosen)) ?? '')
    }
    default:
      return decodeCharacters(element.content)
  }
}

/** What somebody chose in a field of a form, or else what it began with. */
function fieldSetting({ content }: XmlElement): string {
  const settings = [...fieldSettings(content)]
  const setting = settings.find(({ name }) => name !== 'w:default') ?? settings[0]
  // Without a value, as in "<w:checked/>", it is on.
  return setting ? (value(setting) ?? '1') : '0'
}

/** The text of a cell; none for a column that has no cell of its own, since another one covers it. */
type Cell = string | undefined

const columnsOf = (element: XmlElement): undefined[] =>
  Array.from({ length: Math.min(Number(value(element)), MAX_COLUMNS) }, () => undefined)

/** A row of a single cell is a frame around paragraphs, such as a letter below its letterhead. */
function rowOrParagraphs(cells: readonly Cell[]): string {
  const texts = cells.filter(cell => cell !== undefined)
  if (texts.length < 2) return texts[0] ?? ''
  const row = rowText(cells.map(cell => cell ?? ''))
  return row && `${row}\n`
}

/**
 * Without what tracked changes took away or moved elsewhere. And Word writes each text box twice, the second time for
 * older readers. Other fallbacks stay: an emoji has no other text.
 */
const withoutHiddenContents = (xml: string): string =>
  without(
    xml,
    hiddenContents,
    ({ name, start }) => name !== 'w:pict' || xml.startsWith('<mc:Fallback', xml.lastIndexOf('<', start - 1)),
  )
