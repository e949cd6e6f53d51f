import { isSecretKey, maskSecrets } from '../log/index.ts'

const MAX_DEPTH = 8

/** Their names contain "token" and "auth", but without them the agent could neither page nor tell who wrote. */
const HARMLESS_KEYS = new Set(['nextPageToken', 'author'])

/**
 * A copy of a connector's result without secrets. Unlike a log line it is not shortened, and its members keep their
 * order: a mail's sender and subject stand before its body, where the cut of a long tool result spares them.
 */
export function redactResult(result: unknown): unknown {
  // A list of a thousand records has only a handful of different keys.
  const verdicts = new Map<string, boolean>()
  return clean(result, 0)

  function isHidden(key: string): boolean {
    const verdict = verdicts.get(key) ?? (isSecretKey(key) && !HARMLESS_KEYS.has(key))
    verdicts.set(key, verdict)
    return verdict
  }

  function clean(value: unknown, depth: number): unknown {
    if (typeof value === 'string') return maskSecrets(value)
    if (typeof value !== 'object' || value === null) return value
    if (depth >= MAX_DEPTH) return '[depth-limit]'
    if (Array.isArray(value)) return value.map(entry => clean(entry, depth + 1))
    const copy: Record<string, unknown> = { ...value }
    for (const key in copy) copy[key] = isHidden(key) ? '[redacted]' : clean(copy[key], depth + 1)
    return copy
  }
}
