import { redactForLog } from '../../log/index.ts'

/** Whether and when a failed request is worth another try, and what may be told of it. */
export interface ErrorDecision {
  retryable: boolean
  /** How long the provider asked us to wait. */
  retryAfterMs: number | null
  status?: number
  message: string
  requestId?: string
}

/** Time-outs, conflicts and rate limits are transient; any other refusal would only be repeated. */
const TRANSIENT_STATUSES = [408, 409, 429]

/** An error in mid-stream has no HTTP status, so its type is mapped to the status it would have had. */
const STATUS_OF_KIND = new Map<string | null, number>([
  ['rate_limit_error', 429],
  ['api_error', 500],
  ['timeout_error', 504],
  ['overloaded_error', 529],
])

export async function classifyError(error: unknown, apiKey: string): Promise<ErrorDecision> {
  if (!(error instanceof Error)) {
    return { retryable: false, retryAfterMs: null, message: 'unknown provider error' }
  }
  // The provider's message may echo the credential, and the redactor has no pattern for an account's session.
  const message = redactForLog(error.message.replaceAll(apiKey, '[redacted]'))
  const { APIConnectionError, APIError, APIUserAbortError } = await import('@anthropic-ai/sdk')
  if (!(error instanceof APIError)) return { retryable: false, retryAfterMs: null, message }
  const { headers, requestID } = error
  const status = error.status ?? STATUS_OF_KIND.get(error.type)
  const isTransient =
    error instanceof APIConnectionError ||
    (status !== undefined && (status >= 500 || TRANSIENT_STATUSES.includes(status)))
  return {
    retryable: isTransient && !(error instanceof APIUserAbortError),
    retryAfterMs: retryAfterMs(headers?.get('retry-after')),
    ...(status && { status }),
    message,
    ...(requestID && { requestId: requestID }),
  }
}

/** The header holds seconds or a date. */
function retryAfterMs(header: string | null | undefined): number | null {
  if (!header?.trim()) return null
  const seconds = Number(header)
  if (!Number.isNaN(seconds)) return seconds >= 0 && seconds < Infinity ? Math.ceil(seconds * 1000) : null
  const date = Date.parse(header)
  return Number.isNaN(date) ? null : Math.max(0, date - Date.now())
}
