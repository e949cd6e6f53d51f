import { ERROR_FIELD_ALLOWLIST, MAX_AGGREGATE_ERRORS, memberOf } from './error-fields.ts'

const REDACTED = '[redacted]'
const MAX_DEPTH = 8
const MAX_ARRAY_ITEMS = 200
const MAX_OBJECT_KEYS = 200
const MAX_STRING_CHARS = 8192

/** A key that contains one of these, its punctuation and case aside, names a secret. */
const SECRET_KEY_TOKENS = [
  'apikey',
  'authorization',
  'auth',
  'accesstoken',
  'refreshtoken',
  'bearer',
  'cookie',
  'cookies',
  'credential',
  'credentials',
  'idtoken',
  'jwt',
  'passphrase',
  'password',
  'privatekey',
  'secret',
  'sessiontoken',
  'setcookie',
  'token',
  'xapikey',
]

/** In this order: a header's whole value goes before the patterns for what may stand inside it. */
const PATTERNS: readonly (readonly [label: string, pattern: RegExp])[] = [
  ['provider-key', /\b()sk-ant-[\w-]{8,}/g],
  ['provider-key', /\b()sk-[\w-]{20,}/g],
  ['keychain-envelope', /\b()v\d+:[A-Za-z0-9+/=]{24,}/g],
  // Any scheme, before or after the quote: "Basic" carries a password as readily as "Bearer" a token.
  ['authorization', /\b(authorization\s*[:=]\s*)["']?(?:[a-z][\w-]*\s+)?["']?[\w.~+/=-]{8,}["']?/gi],
  ['api-key-header', /\b(x-api-key\s*[:=]\s*)["']?[\w.~+/=-]{8,}["']?/gi],
  ['bearer', /\b()bearer\s+[\w.~+/=-]{8,}/gi],
  ['cookie', /\b(set-cookie|cookie)\s*[:=]\s*[^\r\n]{4,}/gi],
  // The look-behind anchors at a word's start; without it a long run of near-tokens took minutes.
  ['jwt', /(?<![\w-])(?=[\w-]+\.[\w-]{8,}\.[\w-]{8})((?:[\w-]*?-)?)eyJ[\w-]{8,}\.[\w-]{8,}\.[\w-]{8,}/g],
  ['aws-key-id', /\b()(?:AKIA|ASIA)[A-Z0-9]{12,}/g],
  ['forge-token', /\b()(?:gh[pousr]_|glpat[-_])[\w-]{16,}/g],
  ['forge-token', /\b()github_pat_\w{16,}/g],
]

/** A text without anything that looks like a credential. */
export function maskSecrets(text: string): string {
  return PATTERNS.reduce((rest, [label, pattern]) => rest.replace(pattern, `$1[redacted:${label}]`), text)
}

/** Whether a text holds what `maskSecrets` or `redact` put in a secret's place. */
export const holdsMask = (text: string): boolean => /\[redacted(:[\w-]+)?\]/.test(text)

/** `maskSecrets`, and cut to a length that suits a log line. */
export function redactString(text: string): string {
  const clean = maskSecrets(text)
  if (clean.length <= MAX_STRING_CHARS) return clean
  return `${clean.slice(0, MAX_STRING_CHARS)}…[truncated ${clean.length - MAX_STRING_CHARS} chars]`
}

export function isSecretKey(key: string): boolean {
  const plain = key.replace(/[^A-Za-z0-9]/g, '').toLowerCase()
  return SECRET_KEY_TOKENS.some(token => plain.includes(token))
}

/** A copy of any value that may be logged or handed on: bounded, JSON-safe but for absent members, no secrets. */
export function redact(value: unknown): unknown {
  const met = new Set<object>()
  return clean(value, 0)

  function clean(value: unknown, depth: number): unknown {
    switch (typeof value) {
      case 'string':
        return redactString(value)
      case 'bigint':
        return `${value}n`
      case 'function':
        return '[function]'
      case 'symbol':
        return '[symbol]'
      case 'object':
        return value === null ? null : cleanObject(value, depth)
      default:
        return value
    }
  }

  function cleanObject(object: object, depth: number): unknown {
    if (depth >= MAX_DEPTH) return '[depth-limit]'
    if (met.has(object)) return '[circular]'
    met.add(object)
    const inside = (value: unknown) => clean(value, depth + 1)
    const member = (key: string, value: unknown): [string, unknown] => [
      key,
      isSecretKey(key) ? REDACTED : inside(value),
    ]

    if (object instanceof Error) return redactErrorLike(object, inside)
    if (object instanceof Date) return Number.isNaN(object.getTime()) ? String(object) : object.toISOString()
    if (object instanceof RegExp) return object.source
    if (object instanceof Uint8Array) return `[bytes:${object.byteLength}]`
    if (object instanceof Set) return [...object].slice(0, MAX_ARRAY_ITEMS).map(inside)
    if (object instanceof Map) {
      const entries = [...object].slice(0, MAX_OBJECT_KEYS)
      return Object.fromEntries(entries.map(([key, value]) => member(String(key), value)))
    }
    if (Array.isArray(object)) {
      const left = object.length - MAX_ARRAY_ITEMS
      const kept = object.slice(0, MAX_ARRAY_ITEMS).map(inside)
      return left > 0 ? [...kept, `[+${left} more]`] : kept
    }
    const keys = Object.keys(object).sort()
    const entries = keys.slice(0, MAX_OBJECT_KEYS).map(key => member(key, memberOf(object, key)))
    if (keys.length > MAX_OBJECT_KEYS) entries.push(['…', '[key-limit]'])
    return Object.fromEntries(entries)
  }
}

function redactErrorLike(error: Error, inside: (value: unknown) => unknown): unknown {
  const fields = [...ERROR_FIELD_ALLOWLIST, 'cause'].map(name => [name, memberOf(error, name)] as const)
  const kept = fields.filter(([, value]) => value !== undefined).map(([name, value]) => [name, inside(value)])
  if (error instanceof AggregateError)
    kept.push(['errors', error.errors.slice(0, MAX_AGGREGATE_ERRORS).map(inside)])
  return Object.fromEntries(kept)
}

/** Any value as one clean text. */
export function redactForLog(value: unknown): string {
  try {
    const clean = redact(value)
    return typeof clean === 'string' ? clean : (JSON.stringify(clean) ?? '[unserializable]')
  } catch {
    return '[unserializable]'
  }
}

/** Says what kind of request was made and nothing of what the person wrote. */
export function describeBodyWithoutContents(body: unknown): Record<string, unknown> {
  if (Array.isArray(body)) return { kind: 'array', length: body.length }
  if (typeof body !== 'object' || body === null) return { kind: typeof body }
  const { messages, tools } = body as { messages?: unknown; tools?: unknown }
  return {
    kind: 'object',
    keys: Object.keys(body).sort(),
    ...(Array.isArray(messages) && { messageCount: messages.length }),
    ...(Array.isArray(tools) && { toolCount: tools.length }),
  }
}
