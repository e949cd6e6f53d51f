/** Checks and names what is about to be stored. Nothing here touches the disk. */

import { uuidv7 } from '../../../shared/identifiers.ts'
import type { ArtifactFormat, ArtifactKind, SourceReference } from '../../../shared/tasks/message-parts.ts'
import { sha256Of } from './artifact-files.ts'
import {
  MAX_FILE_BYTES,
  MAX_MESSAGE_BYTES,
  MAX_OFFICE_PAGES,
  MAX_SOURCE_REFERENCES,
} from './artifact-limits.ts'
import {
  type ArtifactRecord,
  OFFICE_MIME_TYPES,
  type OfficeFormat,
  type RenderedPreview,
} from './artifact-record.ts'
import { fitFileName, generatedFileName, safeName } from './file-names.ts'
import type { NamedContent } from './picked-files.ts'

/**
 * `producerTurnId` is null for a file that the person attached, as `newAttachment` sets it.
 */
interface Origin {
  conversationId: string
  producerTurnId: string | null
  sourceReferences: readonly SourceReference[]
}

export interface GeneratedBinary extends Origin, NamedContent {}

export interface GeneratedText extends Origin {
  name: string
  format: ArtifactFormat
  content: string
}

export interface GeneratedOffice extends Origin {
  name: string
  format: OfficeFormat
  content: Uint8Array
  /**
   * Without it the record gets no preview and `renderedPages` are left out of the blobs, though
   * their number and sizes are still checked.
   */
  previewPdf?: Uint8Array | null
  /** PNG files, in page order. Only together with a PDF. */
  renderedPages: readonly { content: Uint8Array; width: number; height: number }[]
  /**
   * Not read while the artifact is built: the store checks it before each blob it writes, and both
   * before and after it writes the record.
   */
  signal?: AbortSignal
}

export interface NewArtifact {
  record: ArtifactRecord
  /** Every content that the record names, by its hash. */
  blobs: Map<string, Uint8Array>
}

/**
 * A format without an entry here becomes `text/plain` in `newGeneratedText`.
 */
const TEXT_MIME_TYPES: Partial<Record<ArtifactFormat, string>> = {
  html: 'text/html',
  json: 'application/json',
  csv: 'text/csv',
  markdown: 'text/markdown',
  mermaid: 'text/markdown',
}

export const newAttachment = (conversationId: string, file: NamedContent): NewArtifact =>
  newArtifact('attachment', { ...file, conversationId, producerTurnId: null, sourceReferences: [] })

/**
 * The text is encoded before `newGeneratedBinary` measures it, so the size limit applies to UTF-8
 * bytes, an inserted charset tag included. A Markdown text requested as "notes.txt" is named
 * "notes.md".
 */
export const newGeneratedText = (text: GeneratedText): NewArtifact =>
  newGeneratedBinary({
    ...text,
    name: generatedFileName(text.name, text.format),
    mime: TEXT_MIME_TYPES[text.format] ?? 'text/plain',
    content: Buffer.from(text.format === 'html' ? withCharset(text.content) : text.content),
  })

/**
 * Safari and mail programs read a page that names no charset as Latin-1. The tag stands behind the doctype, since in front
 * of it the page would be laid out in quirks mode.
 */
const withCharset = (html: string): string =>
  /<meta\b[^<>]*charset/i.test(html)
    ? html
    : html.replace(/^(.*?<!doctype[^<>]*>)?/is, '$&<meta charset=utf-8>')

export function newGeneratedBinary(file: GeneratedBinary): NewArtifact {
  // Measured before anything is hashed. A file of exactly the limit passes.
  if (file.content.length > MAX_FILE_BYTES) throw new Error('Generated artifacts are limited to 10 MiB.')
  return newArtifact('generated', { ...file, name: safeName(file.name) })
}

/**
 * The main file goes through `newArtifact` first; the PDF and its pages are then added to the same
 * map, so that one record names all the contents and the store writes them together.
 */
export function newGeneratedOffice(office: GeneratedOffice): NewArtifact {
  const refusal = officeRefusal(office)
  if (refusal) throw new Error(refusal)
  const { format, previewPdf, renderedPages } = office
  const given = safeName(office.name)
  // Another extension is kept, not replaced as in `generatedFileName`: with the format `docx`,
  // "plan.pdf" becomes "plan.pdf.docx", while "Plan.DOCX" stays as it is.
  const name = given.toLowerCase().endsWith(`.${format}`) ? given : fitFileName(given, `.${format}`)
  const { record, blobs } = newArtifact('generated', { ...office, name, mime: OFFICE_MIME_TYPES[format] })
  if (!previewPdf) return { record, blobs }

  const preview: RenderedPreview = {
    mime: 'application/pdf',
    bytes: previewPdf.length,
    sha256: addBlob(blobs, previewPdf),
    renderedPages: renderedPages.length,
    pages: renderedPages.map(({ content, width, height }) => ({
      sha256: addBlob(blobs, content),
      width,
      height,
    })),
  }
  // `createdAt` is taken out and put back only to keep it the last key, behind `preview`; no value
  // changes.
  const { createdAt, ...rest } = record
  return { record: { ...rest, preview, createdAt }, blobs }
}

/**
 * Returns the message for the first limit that is broken, or undefined if the file can be stored.
 * A missing PDF counts as 0 bytes, and only a present one requires at least one page.
 */
function officeRefusal({ content, previewPdf, renderedPages }: GeneratedOffice): string | undefined {
  const fileSizes = [content.length, previewPdf?.length ?? 0]
  const pageSizes = renderedPages.map(page => page.content.length)
  const tooLarge = (size: number) => size > MAX_FILE_BYTES
  if (fileSizes.some(tooLarge)) return 'Generated Office files and previews are limited to 10 MiB each.'
  if (previewPdf && pageSizes.length === 0) return 'The Office render did not produce any complete pages.'
  if (pageSizes.length > MAX_OFFICE_PAGES) return 'Office previews are limited to 100 rendered pages.'
  if (pageSizes.some(tooLarge)) return 'A rendered Office page exceeded the 10 MiB artifact limit.'
  // Files that pass one by one can still fail together: a 9 MiB document, a 9 MiB PDF and one page
  // of 8 MiB make 26 MiB. Equal pages count each time here, although they are stored once.
  // `reduce` needs no starting value, since `fileSizes` has two entries even without a PDF.
  if ([...fileSizes, ...pageSizes].reduce((sum, size) => sum + size) > MAX_MESSAGE_BYTES) {
    return 'The native Office file and all rendered previews are limited to 25 MiB total.'
  }
  return undefined
}

function newArtifact(kind: ArtifactKind, file: Origin & NamedContent): NewArtifact {
  const { name, mime, format, content, conversationId, producerTurnId } = file
  const blobs = new Map<string, Uint8Array>()
  const record: ArtifactRecord = {
    version: 1,
    ref: { id: uuidv7(), name, mime, bytes: content.length, sha256: addBlob(blobs, content), kind, format },
    conversationId,
    producerTurnId,
    sourceReferences: file.sourceReferences.slice(0, MAX_SOURCE_REFERENCES),
    createdAt: Date.now(),
  }
  return { record, blobs }
}

/**
 * Changes the map it is given. Equal contents have the same hash and so share one entry: two
 * identical pages are both listed in the preview but name a single blob.
 */
function addBlob(blobs: NewArtifact['blobs'], content: Uint8Array): string {
  const sha256 = sha256Of(content)
  blobs.set(sha256, content)
  return sha256
}
