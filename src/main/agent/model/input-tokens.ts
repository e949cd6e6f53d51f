import { isRecord } from '../../../shared/is-record.ts'
import type { ModelRequestBody } from './normalize-request-body.ts'
import { countPdfPages } from './pdf-pages.ts'

/** Deliberately low, so that the number of tokens is overestimated and a spending limit holds. */
const BYTES_PER_TOKEN = 3
/** A picture is billed by its area, a token for 750 pixels, and Orvo sends none with a longer side than 1600 pixels. */
const TOKENS_PER_PICTURE = 3500
/** A page is billed twice, as its text and as a picture. */
const TOKENS_PER_PDF_PAGE = 3000

/** Of a request that is longer, the provider reads and bills only the newest tool results. */
const CLEARED_FROM_TOKENS = 100_000
const KEPT_RESULTS = 3

/** How many tokens a request is billed for at most, beside those of its answer. */
export function estimateInputTokens(body: ModelRequestBody): number {
  const tokens = tokensOf(body)
  if (tokens <= CLEARED_FROM_TOKENS) return tokens
  const oldResults = toolResults(body.messages).slice(0, -KEPT_RESULTS)
  return Math.max(CLEARED_FROM_TOKENS, tokens - tokensOf(oldResults))
}

const toolResults = (messages: unknown): unknown[] =>
  (Array.isArray(messages) ? messages : [])
    .flatMap(message => (isRecord(message) && Array.isArray(message.content) ? message.content : []))
    .filter(block => isRecord(block) && block.type === 'tool_result')

function tokensOf(content: unknown): number {
  let inFiles = 0
  const text = JSON.stringify(content, (_, value: unknown) => {
    if (!isRecord(value) || value.type !== 'base64' || typeof value.data !== 'string') return value
    inFiles +=
      value.media_type === 'application/pdf'
        ? countPdfPages(Buffer.from(value.data, 'base64')) * TOKENS_PER_PDF_PAGE
        : TOKENS_PER_PICTURE
    return null
  })
  return Math.ceil(Buffer.byteLength(text) / BYTES_PER_TOKEN) + inFiles
}
