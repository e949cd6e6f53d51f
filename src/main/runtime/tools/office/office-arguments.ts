/** Turns the arguments of the three office tools into specs. It only maps: the generation service judges them. */

import type { SourceReference } from '../../../../shared/tasks/message-parts.ts'
import { MAX_SOURCE_REFERENCES } from '../../../documents/artifacts/artifact-limits.ts'
import { objectValue, optionalRawString, requiredString, type ToolArguments } from '../tool-arguments.ts'

export const documentSpec = (args: ToolArguments) => ({
  format: 'docx',
  ...fileMembers(args),
  title: requiredString(args, 'title', 500),
  subtitle: optionalRawString(args, 'subtitle'),
  blocks: requiredList(args, 'blocks'),
})

export const presentationSpec = (args: ToolArguments) => ({
  format: 'pptx',
  ...fileMembers(args),
  subject: optionalRawString(args, 'subject'),
  slides: requiredList(args, 'slides').map(objectValue).map(slideSpec),
})

export const spreadsheetSpec = (args: ToolArguments) => ({
  format: 'xlsx',
  ...fileMembers(args),
  sheets: requiredList(args, 'sheets').map(objectValue).map(sheetSpec),
})

/** They are kept with the artifact and never printed into the file. One without a title or an address is dropped. */
export function sourceReferencesOf({ source_references: given }: ToolArguments): SourceReference[] {
  const entries = Array.isArray(given) ? given.slice(0, MAX_SOURCE_REFERENCES).map(objectValue) : []
  return entries.flatMap(entry => {
    const [title, url, citedText] = ['title', 'url', 'cited_text'].map(key => optionalRawString(entry, key))
    return title && url ? [{ title, url, ...(citedText && { citedText }) }] : []
  })
}

const fileMembers = (args: ToolArguments) => ({
  fileName: optionalRawString(args, 'file_name'),
  title: optionalRawString(args, 'title'),
  author: optionalRawString(args, 'author'),
})

function slideSpec(slide: ToolArguments): ToolArguments {
  const { speaker_notes: _, ...members } = slide
  const speakerNotes = optionalRawString(slide, 'speaker_notes')
  return speakerNotes ? { ...members, speakerNotes } : members
}

function sheetSpec(sheet: ToolArguments): ToolArguments {
  const { rows, totals } = sheet
  return {
    ...sheet,
    ...(Array.isArray(rows) && { rows: rows.map(liveFormulas) }),
    ...(Array.isArray(totals) && { totals: liveFormulas(totals) }),
  }
}

const FORMULA = /^=\s*[\w$('+-].*([A-Z]\$?\d|\()/i

/** Models also write a formula as a plain text, which the workbook would show and never compute. */
const liveFormulas = (row: unknown): unknown =>
  Array.isArray(row)
    ? row.map(cell => (typeof cell === 'string' && FORMULA.test(cell) ? { formula: cell } : cell))
    : row

function requiredList(args: ToolArguments, key: string): unknown[] {
  const value = args[key]
  if (!Array.isArray(value)) throw new Error(`${key} is missing or invalid.`)
  return value
}
