/*
 * Flattens a thrown value into plain data that JSON can hold, copying only allowlisted fields plus
 * nested `errors` and `cause`. The recursion shares one set of visited objects and counts its
 * depth, so cyclic and very deep chains both end. The finished record is then measured as a whole.
 */
import { ERROR_FIELD_ALLOWLIST, MAX_AGGREGATE_ERRORS, memberOf } from './error-fields.ts'
import { redactLogText } from './log-text.ts'

const MAX_CAUSE_DEPTH = 10
const MAX_SERIALIZED_BYTES = 200_000

export interface SerializedError {
  [field: string]: string | number | boolean | SerializedError | SerializedError[]
}

/** Turns anything that was thrown into a bounded record without secrets. Never throws itself. */
export function serializeError(thrown: unknown): SerializedError {
  const whole = serialize(thrown, 0, new Set())
  const length = JSON.stringify(whole).length
  if (length <= MAX_SERIALIZED_BYTES) return whole
  return {
    name: whole.name ?? 'Error',
    message: String(whole.message ?? '').slice(0, 4000),
    truncated: 'size',
    originalBytes: length,
  }
}

function serialize(value: unknown, depth: number, met: Set<object>): SerializedError {
  // The thrown value has depth 0, so its tenth nested cause is still written out and the eleventh
  // becomes this marker.
  if (depth > MAX_CAUSE_DEPTH) return { truncated: 'cause-depth' }
  if (value === null || value === undefined) return { name: 'NonError', message: 'null' }
  if (typeof value !== 'object')
    return { name: 'NonError', message: redactLogText(String(value)).slice(0, 2000) }
  // The set is never cleared between branches, so an error reached twice is written out once and
  // is this marker afterwards.
  if (met.has(value)) return { truncated: 'cycle' }
  met.add(value)

  const result: SerializedError = { name: 'Error', message: '' }
  for (const field of ERROR_FIELD_ALLOWLIST) {
    const found = memberOf(value, field)
    // Redacted before it is cut, because half a secret might no longer be recognised.
    if (typeof found === 'string') result[field] = redactLogText(found).slice(0, 8000)
    else if (typeof found === 'number' || typeof found === 'boolean') result[field] = found
  }
  const errors = memberOf(value, 'errors')
  if (Array.isArray(errors)) {
    result.errors = errors.slice(0, MAX_AGGREGATE_ERRORS).map(error => serialize(error, depth + 1, met))
    // Holds the full count, not the number left out.
    if (errors.length > MAX_AGGREGATE_ERRORS) result.errorsTruncated = errors.length
  }
  const cause = memberOf(value, 'cause')
  if (cause !== undefined) result.cause = serialize(cause, depth + 1, met)
  return result
}
