import { basename, extname } from 'node:path/posix'
import type { OfficeFormat } from '../artifacts/artifact-record.ts'
import { fitFileName, stemOf } from '../artifacts/file-names.ts'

const DEFAULT_FILE_STEMS = { docx: 'document', pptx: 'presentation', xlsx: 'spreadsheet' }
const MAX_STEM_LENGTH = 120

/** Turns whatever name the agent asked for into one that every file system takes. */
export function safeFileName(requested: string | undefined, format: OfficeFormat, fallback: string): string {
  const extension = `.${format}`
  // A slash between two digits belongs to a date, and a title is no path at all.
  const path = requested?.trim().replace(/(?<=\d)\/(?=\d)/g, '-')
  const name = path ? basename(path) : fallback.trim()
  const stem = (extname(name).toLowerCase() === extension ? stemOf(name) : name)
    .normalize('NFKC')
    // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is replaced
    .replace(/[\x00-\x1f\x7f]|[<>:"/\\|?*]+/g, '-')
    .replace(/\s+/g, ' ')
    .replace(/^[.\s-]+|[.\s-]+$/g, '')
    .slice(0, MAX_STEM_LENGTH)
    // The cut may have halved a character.
    .replace(/\p{Surrogate}/gu, '')
    .trim()
  return fitFileName(stem || DEFAULT_FILE_STEMS[format], extension)
}
