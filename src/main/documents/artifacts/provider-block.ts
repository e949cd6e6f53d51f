import { extname } from 'node:path'
import type { ArtifactRef } from '../../../shared/tasks/message-parts.ts'
import { officeKindFor } from '../extraction/office-kind.ts'
import { officeTextOf } from '../extraction/office-text-of.ts'
import type { ArtifactFiles } from './artifact-files.ts'
import { MAX_FILE_BYTES, MAX_MESSAGE_BYTES, MAX_PICTURE_BYTES, MAX_PICTURE_SIDE } from './artifact-limits.ts'
import { type ArtifactRecord, isOfficeFormat } from './artifact-record.ts'

/** A file as the model provider takes it. */
export interface ProviderBlock {
  type: 'image' | 'document'
  source: { type: 'base64' | 'text'; media_type: string; data: string }
  title?: string
  /** What the model is to know of a document that does not stand in it. */
  context?: string
  citations?: { enabled: true }
}

const TEXT_ONLY =
  'This is only the text of the file. Formulas, formats, pictures, comments, headers, footnotes, automatic numbers, names of sheets and empty rows are left out, and would be missing in a new file made from it. Tracked changes read as if accepted: who made them, and what stood there before, is left out. Hidden or filtered-out rows, columns and sheets read like all others: a sum may count more than the person sees.'

/** `makeCopy` makes and keeps the smaller copy of a large picture. */
export async function providerBlockOf(
  files: ArtifactFiles,
  { name, mime, format }: ArtifactRef,
  { ref, preview, modelCopy }: ArtifactRecord,
  makeCopy: (picture: Buffer) => Promise<Buffer>,
): Promise<ProviderBlock> {
  const errorText = `Attachment ${name} failed its integrity check.`
  if (modelCopy) return pictureBlock('image/webp', await files.readBlobVerified(modelCopy.sha256, errorText))
  const bytes = await files.readBlobVerified(ref.sha256, errorText)
  if (format === 'image') {
    return (await isLargePicture(bytes))
      ? pictureBlock('image/webp', await makeCopy(bytes))
      : pictureBlock(mime, bytes)
  }
  if (format === 'pdf') return documentBlock(name, base64Source('application/pdf', bytes))
  if (!isOfficeFormat(format)) {
    const block = documentBlock(name, textSource(bytes.toString()))
    // An attached Office file is stored as its text.
    return officeKindFor(extname(name)) ? { ...block, context: TEXT_ONLY } : block
  }
  if (!preview) {
    const text = (await officeTextOf(name, bytes)) ?? bytes.toString()
    return { ...documentBlock(`${name} extracted text`, textSource(text)), context: TEXT_ONLY }
  }
  const errorMessage = `The rendered preview for ${name} failed its integrity check.`
  const pdf = await files.readBlobVerified(preview.sha256, errorMessage)
  return documentBlock(`${name} rendered preview`, base64Source('application/pdf', pdf))
}

async function isLargePicture(bytes: Buffer): Promise<boolean> {
  if (bytes.length > MAX_PICTURE_BYTES) return true
  const { imageSize } = await import('image-size')
  try {
    const { width = 0, height = 0 } = imageSize(bytes)
    return Math.max(width, height) > MAX_PICTURE_SIDE
  } catch {
    return false // No picture at all: the provider says so.
  }
}

const pictureBlock = (mime: string, bytes: Buffer): ProviderBlock => ({
  type: 'image',
  source: base64Source(mime, bytes),
})

/** Citations are always enabled: the provider refuses a request where only some documents have them. */
const documentBlock = (title: string, source: ProviderBlock['source']): ProviderBlock => ({
  type: 'document',
  source,
  title,
  citations: { enabled: true },
})

/** Refuses a message whose files would not fit into a model request, without reading them. */
export function assertProviderSizes(records: readonly ArtifactRecord[]): void {
  let total = 0
  for (const { ref, preview } of records) {
    const rendered = isOfficeFormat(ref.format) ? preview : undefined
    const { bytes } = rendered ?? ref
    const sent = ref.format === 'image' ? Math.min(bytes, MAX_PICTURE_BYTES) : bytes
    const inBase64 = rendered || ref.format === 'pdf' || ref.format === 'image'
    total += inBase64 ? (sent * 4) / 3 : sent
    if (bytes > MAX_FILE_BYTES || total > MAX_MESSAGE_BYTES) {
      throw new Error(
        'Attachments are limited to 10 MiB each and 25 MiB per message. PDFs and pictures grow by a third when they are sent.',
      )
    }
  }
}

const base64Source = (mime: string, bytes: Buffer) =>
  ({ type: 'base64', media_type: mime, data: bytes.toString('base64') }) as const

/** The provider refuses a document without text. */
const textSource = (text: string) =>
  ({ type: 'text', media_type: 'text/plain', data: text.trim() ? text : '[This file is empty.]' }) as const
