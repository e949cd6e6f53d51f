import { isRecord } from '../../../shared/is-record.ts'
import type { ArtifactFormat, ArtifactRef, SourceReference } from '../../../shared/tasks/message-parts.ts'

export const OFFICE_MIME_TYPES = {
  docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  pptx: 'application/vnd.openxmlformats-officedocument.presentationml.presentation',
  xlsx: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
} as const
export type OfficeFormat = keyof typeof OFFICE_MIME_TYPES

export const isOfficeFormat = (format: ArtifactFormat): format is OfficeFormat =>
  Object.hasOwn(OFFICE_MIME_TYPES, format)

/** The PDF and the PNG pages that were rendered from an Office file. */
export interface RenderedPreview {
  mime: 'application/pdf'
  bytes: number
  sha256: string
  renderedPages: number
  pages: { sha256: string; width: number; height: number }[]
}

/** Ties an artifact to its task. Written once; only the copy for the model may be added later. */
export interface ArtifactRecord {
  version: 1
  ref: ArtifactRef
  conversationId: string
  /** Null for an attachment. */
  producerTurnId: string | null
  sourceReferences: SourceReference[]
  preview?: RenderedPreview
  /** Of a large picture, the smaller WebP copy that the model gets. */
  modelCopy?: { sha256: string }
  createdAt: number
}

/** Undefined for JSON that is no record of this version. */
export function toArtifactRecord(value: unknown): ArtifactRecord | undefined {
  if (!isRecord(value) || value.version !== 1 || !isRecord(value.ref)) return undefined
  const texts = [value.conversationId, value.ref.id, value.ref.sha256]
  if (!texts.every(text => typeof text === 'string') || !Array.isArray(value.sourceReferences))
    return undefined
  const createdAt = typeof value.createdAt === 'number' ? value.createdAt : 0
  return { ...value, createdAt } as ArtifactRecord
}

/** The hashes of all blobs that a record names. It takes any JSON, for an export also copies damaged records. */
export function blobsNamedBy(record: { ref?: unknown; preview?: unknown; modelCopy?: unknown }): string[] {
  const { ref, preview, modelCopy } = record
  const pages = isRecord(preview) && Array.isArray(preview.pages) ? preview.pages : []
  return [ref, preview, modelCopy, ...pages].map(blob => isRecord(blob) && blob.sha256).filter(isSha256)
}

export const isSha256 = (value: unknown): value is string =>
  typeof value === 'string' && /^[0-9a-f]{64}$/.test(value)
