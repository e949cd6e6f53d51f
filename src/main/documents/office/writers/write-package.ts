/*
 * Turns a spec into the bytes of an Office file in three steps: forbidden characters are replaced
 * in its texts, the generator for its format runs, and the result is validated against the size
 * limit before it is returned with its report.
 */
import { isRecord } from '../../../../shared/is-record.ts'
import type { OfficeSpec } from '../spec/office-spec.ts'
import { generatePptx } from './slides/generate-pptx.ts'
import { type OoxmlReport, validateOoxml } from './validate-ooxml.ts'
import { generateDocx } from './word/generate-docx.ts'
import { generateXlsx } from './workbook/generate-xlsx.ts'
import { withoutForbiddenCharacters } from './xml-text.ts'

/**
 * Plain data, since `writeInWorker` hands it to another thread.
 */
export interface PackageJob {
  spec: OfficeSpec
  maxBytes: number
}

export interface CheckedPackage {
  bytes: Uint8Array
  ooxml: OoxmlReport
}

/** Writes the file of a valid spec and checks it. A large one takes seconds: see `writeInWorker`. */
export async function writePackage({ spec, maxBytes }: PackageJob): Promise<CheckedPackage> {
  // The count is that of slides or sheets; a document passes none.
  const checked = (bytes: Uint8Array, partCount?: number) => ({
    bytes,
    ooxml: validateOoxml(bytes, spec.format, maxBytes, partCount),
  })
  // Only texts are changed, into texts, so the shape is the same.
  const writable = mapTexts(spec, withoutForbiddenCharacters) as OfficeSpec
  switch (writable.format) {
    case 'docx':
      return checked(await generateDocx(writable))
    case 'pptx':
      return checked(await generatePptx(writable), writable.slides.length)
    case 'xlsx':
      return checked(generateXlsx(writable), writable.sheets.length)
  }
}

/**
 * Rebuilds the value and leaves the input unchanged. Keys are kept, and so is whatever is neither
 * text, list nor record.
 */
function mapTexts(value: unknown, change: (text: string) => string): unknown {
  if (typeof value === 'string') return change(value)
  if (Array.isArray(value)) return Array.from(value, item => mapTexts(item, change))
  if (!isRecord(value)) return value
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, mapTexts(member, change)]))
}
