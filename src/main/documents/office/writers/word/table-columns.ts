/** No font is measured: widths, in twentieths of a point, are estimated from the letters of a text. */

import { sumOf } from '../../spec/field-rules.ts'
import { WIDE } from '../../spec/line-estimate.ts'
import type { WordTable } from '../../spec/office-spec.ts'
import { TEXT_WIDTH_DXA as TABLE_WIDTH_DXA } from './styles.ts'

/** Of an average letter, and the room for a cell's margins: what a column gets where there is enough for all. */
const CHAR_WIDTH_DXA = 110
const CELL_HORIZONTAL_PADDING_DXA = 280

/** Of a digit, and the margins themselves: below this a word breaks. */
const DIGIT_WIDTH_DXA = 118
const CELL_MARGINS_DXA = 240
/** Heads are bold. */
const HEAD_SCALE = 1.08

/** In half-points: the usual size, and those down to 7 points that a table may take so that no word breaks. */
const USUAL_SIZE = 21
const SMALLEST_SIZE = 14
const FONT_SIZES = [USUAL_SIZE, 20, 19, 18, 17, 16, 15, SMALLEST_SIZE]

/** In letters. A longer word, most often a web address, may break: it would shrink the whole table. */
const MAX_UNBROKEN = 34

/**
 * The font size is that in which the longest words of all columns fit side by side; undefined for the usual one. Where
 * none does, it is mostly for a web address, which may break. Eight columns are too many even for figures: they get the
 * smallest size, and only the widest give way.
 */
export function layOutColumns({ headers, rows }: WordTable): {
  fontSize: number | undefined
  widths: number[]
} {
  const columns = headers.map((header, column) => [header, ...rows.map(row => row[column] ?? '')])
  const unbroken = columns.map(texts => {
    const letters = texts.map((text, row) => longestUnbroken(text) * (row === 0 ? HEAD_SCALE : 1))
    return Math.min(MAX_UNBROKEN, Math.max(...letters))
  })
  const leastWidths = (fontSize: number) =>
    unbroken.map(letters => CELL_MARGINS_DXA + Math.ceil((letters * DIGIT_WIDTH_DXA * fontSize) / USUAL_SIZE))
  const fittingSize = FONT_SIZES.find(fontSize => total(leastWidths(fontSize)) <= TABLE_WIDTH_DXA)
  const isCrowded = !fittingSize && headers.length === 8
  const fontSize = isCrowded ? SMALLEST_SIZE : (fittingSize ?? USUAL_SIZE)
  const least = fittingSize || isCrowded ? leastWidths(fontSize) : []
  // Chinese may break anywhere: the least width alone would put each character on a line of its own.
  const wanted = wantedWidths(columns, fontSize / USUAL_SIZE).map((width, column) =>
    Math.max(width, least[column] ?? 0),
  )
  const allButLast = fittingWidths(wanted, fittingSize ? least : []).slice(0, -1)
  return {
    fontSize: fontSize === USUAL_SIZE ? undefined : fontSize,
    widths: [...allButLast, TABLE_WIDTH_DXA - total(allButLast)],
  }
}

/**
 * Each column wants room for its longest word, so that no date or address wraps inside itself. What is left of the
 * table's width is shared out by the length of the columns' texts.
 */
function wantedWidths(columns: string[][], scale: number): number[] {
  const minimums = columns.map(texts => {
    const longestWord = longest(texts.flatMap(text => text.split(/\s+/)))
    return Math.min(TABLE_WIDTH_DXA / 2, longestWord * CHAR_WIDTH_DXA * scale + CELL_HORIZONTAL_PADDING_DXA)
  })
  const weights = columns.map(texts => Math.min(60, Math.max(8, longest(texts))))
  const flexible = Math.max(0, TABLE_WIDTH_DXA - total(minimums))
  return minimums.map((minimum, column) =>
    Math.floor(minimum + (flexible * (weights[column] ?? 0)) / total(weights)),
  )
}

/** Only the widest give way, or a long address would break the words of every other column. */
function fittingWidths(wanted: number[], least: number[]): number[] {
  for (let most = Math.max(...wanted); ; most--) {
    const widths = wanted.map((width, column) => Math.max(least[column] ?? 0, Math.min(width, most)))
    if (total(widths) <= TABLE_WIDTH_DXA) return widths
  }
}

/**
 * The longest piece of a text that has to stay on one line, in letters: a capital takes the room of more than one.
 * Chinese, Japanese and Korean may break anywhere.
 */
function longestUnbroken(text: string): number {
  const words = text.replace(WIDE, ' 00 ').split(/[^\S\u00a0\u202f]+/)
  return Math.max(...words.map(word => word.length + (word.match(/[\p{Lu}mw@%]/gu)?.length ?? 0) / 3))
}

const longest = (texts: string[]): number => texts.reduce((most, { length }) => Math.max(most, length), 0)

const total = (widths: number[]): number => sumOf(widths, width => width)
