/*
 * Checks the images and documents of one request and yields a message for each fault. The images
 * are counted first, because their number sets the side limit that each is then measured against,
 * and the documents follow. Nothing is kept between calls. A caller that takes just the first
 * message never runs the later checks, so their order decides what it sees.
 */
import { imageSize } from 'image-size'
import type { ProviderBlock } from '../../../src/agentd/contracts.ts'

/** Of the text in base64. */
const MAX_IMAGE_BYTES = 5 * 1024 * 1024
const MAX_SIDE = 8000
/** A request with more pictures than this takes only smaller ones. */
const MANY_IMAGES = 20
const MAX_SIDE_OF_MANY = 2000
const DAMAGED = 'Could not process image'

type Source = { type: string; media_type?: string; data: string }

/** What the provider finds wrong with the pictures and documents of a request, by their paths in it. */
export function* mediaComplaints(blocks: readonly [path: string, block: ProviderBlock][]): Generator<string> {
  const images = blocks.filter(([, { type }]) => type === 'image')
  // The limit holds for the whole request: with 20 images a side may be 8000, and a 21st brings it
  // down to 2000 for each of them.
  const longest = images.length > MANY_IMAGES ? MAX_SIDE_OF_MANY : MAX_SIDE
  for (const [path, { source }] of images) {
    const complaint = imageComplaint(source as Source, longest)
    // Of a damaged picture the provider does not say which one it is.
    if (complaint === DAMAGED) yield complaint
    else if (complaint) yield `${path}.image.source.base64.data: ${complaint}`
  }

  const documents = blocks.filter(([, { type }]) => type === 'document')
  const cited = documents.filter(([, { citations }]) => (citations as { enabled?: boolean } | null)?.enabled)
  if (cited.length > 0 && cited.length < documents.length) {
    yield 'messages: Citations must be enabled for all documents in a request or for none of them'
  }
  for (const [path, { source }] of documents) {
    const { type, data } = source as Source
    if (type === 'text' && !data.trim()) yield `${path}.document.source.text.data: text must be non-empty`
    if (type !== 'base64') continue
    // Latin-1 gives one character for each byte, so binary content survives and the marker can be
    // searched for as text.
    const pdf = Buffer.from(data, 'base64').toString('latin1')
    if (!pdf.startsWith('%PDF-')) yield `${path}.pdf.source.base64.data: The PDF specified was not valid.`
    else if (/\/Encrypt\b/.test(pdf)) {
      yield `${path}.pdf.source.base64.data: The PDF specified is password protected.`
    }
  }
}

function imageComplaint({ data, media_type: claimed }: Source, longest: number): string | undefined {
  // This measures the base64 text, not the decoded bytes: 5,242,880 characters hold 3,932,160
  // bytes of image.
  if (data.length > MAX_IMAGE_BYTES) {
    return `image exceeds 5 MB maximum: ${data.length} bytes > ${MAX_IMAGE_BYTES} bytes`
  }
  try {
    const { width = 0, height = 0, type = '' } = imageSize(Buffer.from(data, 'base64'))
    const found = `image/${type.replace('jpg', 'jpeg')}`
    if (found !== claimed) return `the image was specified as ${claimed}, but appears to be ${found}`
    if (Math.max(width, height) <= longest) return undefined
    return `At least one of the image dimensions exceed max allowed size: ${longest} pixels`
  } catch {
    // Data that cannot be measured ends here, since imageSize throws on it.
    return DAMAGED
  }
}
