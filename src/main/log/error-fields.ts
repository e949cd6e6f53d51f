/** The only members of an error that may be logged or passed on: others hold request bodies, headers or keys. */
export const ERROR_FIELD_ALLOWLIST = [
  'name',
  'message',
  'stack',
  'code',
  'errno',
  'syscall',
  'path',
  'dest',
  'status',
  'statusCode',
] as const

export const MAX_AGGREGATE_ERRORS = 20

/** A getter that throws must not turn the report of one failure into another. */
export function memberOf(object: object, name: string): unknown {
  try {
    return (object as Record<string, unknown>)[name]
  } catch {
    return '[unreadable]'
  }
}
