import { isRecord } from '../../../shared/is-record.ts'
import { countPdfPages } from './pdf-pages.ts'

/** Deliberately low, so that the number of tokens is overestimated and a spending limit holds. */
const BYTES_PER_TOKEN = 3
/** A picture is billed by its area, a token for 750 pixels, and Orvo sends none with a longer side than 1600 pixels. */
const TOKENS_PER_PICTURE = 3500
/** A page is billed twice, as its text and as a picture. */
const TOKENS_PER_PDF_PAGE = 3000

/** How many tokens a request sends, estimated before the provider counts them. */
export function estimateInputTokens(body: object): number {
  let inFiles = 0
  const text = JSON.stringify(body, (_, value: unknown) => {
    if (!isRecord(value) || value.type !== 'base64' || typeof value.data !== 'string') return value
    inFiles +=
      value.media_type === 'application/pdf'
        ? countPdfPages(Buffer.from(value.data, 'base64')) * TOKENS_PER_PDF_PAGE
        : TOKENS_PER_PICTURE
    return null
  })
  return Math.ceil(Buffer.byteLength(text) / BYTES_PER_TOKEN) + inFiles
}
