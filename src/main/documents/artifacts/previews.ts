/*
 * Chooses how an artifact is shown from its format. Pictures become data URLs, HTML is tidied,
 * other non-Office formats go out as text, and an Office file is announced as a PDF when a
 * rendered preview exists, or else shown as its extracted text. The pages of a rendered Office
 * file come from a second call, as one picture each. Blobs fetched here pass through the store's
 * integrity check under an error text of their own.
 */
import type { ArtifactPreview, PagePreview } from '../../../shared/files.ts'
import { officeTextOf } from '../extraction/office-text-of.ts'
import type { ArtifactFiles } from './artifact-files.ts'
import { MAX_MESSAGE_BYTES } from './artifact-limits.ts'
import { type ArtifactRecord, isOfficeFormat } from './artifact-record.ts'
import { sanitizeStaticHtml } from './static-html.ts'

/** What the interface shows of an artifact whose content is `bytes`. */
export async function previewOf(
  files: ArtifactFiles,
  { ref, preview, sourceReferences }: ArtifactRecord,
  bytes: Buffer,
): Promise<ArtifactPreview> {
  const about = { artifact: ref, sourceReferences }
  if (ref.format === 'image') return { ...about, kind: 'image', dataUrl: dataUrl(ref.mime, bytes) }
  if (ref.format === 'pdf') return { ...about, kind: 'pdf' }
  if (ref.format === 'html') return { ...about, kind: 'html', text: sanitizeStaticHtml(bytes.toString()) }
  if (!isOfficeFormat(ref.format)) return { ...about, kind: 'text', text: bytes.toString() }
  if (!preview) return { ...about, kind: 'text', text: (await officeTextOf(ref.name, bytes)) ?? '' }

  // The bytes are dropped: the read is there so that a failed integrity check rejects the call
  // before a PDF is announced.
  await files.readBlobVerified(preview.sha256, 'Rendered preview integrity check failed.')
  const { renderedPages } = preview
  return {
    ...about,
    kind: 'pdf',
    verification: { kind: 'rendered-office', renderedPages, structuralChecks: 'passed' },
  }
}

export async function pagePreviewsOf(
  files: ArtifactFiles,
  { ref, preview }: ArtifactRecord,
): Promise<PagePreview[]> {
  if (!isOfficeFormat(ref.format)) return []
  const pages: PagePreview[] = []
  let total = 0
  for (const { sha256, width, height } of preview?.pages ?? []) {
    const png = await files.readBlobVerified(sha256, 'Rendered page integrity check failed.')
    total += png.length
    // One page too many fails the whole call instead of returning the first pages, and it is
    // caught before that page is encoded.
    if (total > MAX_MESSAGE_BYTES) throw new Error('Rendered Office pages exceeded the 25 MiB preview limit.')
    pages.push({ page: pages.length + 1, width, height, dataUrl: dataUrl('image/png', png) })
  }
  return pages
}

const dataUrl = (mime: string, bytes: Buffer): string => `data:${mime};base64,${bytes.toString('base64')}`
