import { sumOf } from './field-rules.ts'

/** Chinese, Japanese, Korean and full-width characters, but for the rare ones whose length is two already. */
export const WIDE = /[\u2e80-\ua4cf\uac00-\ud7a3\uff00-\uff60]/g

/** How many letters a line of a slide's bullet holds at 19 points, in whatever font. */
export const BULLET_LINE_LETTERS = 72

/** How many letters take the room of a wide character in the running text of a slide. In a cell two do. */
export const LETTERS_PER_WIDE = 2.4

/** In letters. */
export const textWidth = (text: string, lettersPerWide = 2): number =>
  text.length + (text.match(WIDE)?.length ?? 0) * (lettersPerWide - 1)

/** The lines that a text takes when it wraps. No font is measured, so the answer is the same on every machine. */
export const estimateLines = (text: string, lettersPerLine: number, lettersPerWide?: number): number =>
  sumOf(text.split('\n'), line => Math.max(1, Math.ceil(textWidth(line, lettersPerWide) / lettersPerLine)))
