import { sumOf } from './field-rules.ts'

/** The lines that a text takes when it wraps. No font is measured, so the answer is the same on every machine. */
export const estimateLines = (text: string, charactersPerLine: number): number =>
  sumOf(text.split('\n'), line => Math.max(1, Math.ceil(line.length / charactersPerLine)))
