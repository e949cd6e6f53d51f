import type { ToolDefinition } from '../contracts.ts'

/**
 * The provider caches a request's prefix up to the first changed byte. So every request of a thread must begin with
 * the same bytes: tools and keys in a fixed order, and nothing volatile, such as the time, in a system text. This
 * error reports a breach of that.
 * @internal Exported for tests.
 */
export class CacheDisciplineError extends Error {
  override name = 'CacheDisciplineError'
}

const VOLATILE_PATTERNS: readonly (readonly [RegExp, string])[] = [
  [/\d{4}-\d{2}-\d{2}/, 'a calendar date'],
  [/\d{2}:\d{2}:\d{2}/, 'a wall-clock time'],
  [/\b[\da-f]{8}-[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-[\da-f]{12}\b/i, 'a UUID'],
  [/\b1[6-9]\d{11}\b/, 'an epoch-millisecond timestamp'],
  [/\bsession[ _-]?id\b/i, 'a session identifier'],
  [/\bthread[ _-]?id\b/i, 'a thread identifier'],
]

export function assertNoVolatileText(text: string, label: string): void {
  for (const [pattern, description] of VOLATILE_PATTERNS) {
    const found = pattern.exec(text)
    if (!found) continue
    throw new CacheDisciplineError(
      `${label} contains ${description} ("${found[0]}"); per-turn state belongs in the newest user message, ` +
        'not in system — putting it here invalidates the prompt cache every turn',
    )
  }
}

/** A tool that the provider runs itself. */
export type ServerTool = { type: string; name: string } & Record<string, unknown>

export function serializeTools(tools: readonly ToolDefinition[]): ToolDefinition[] {
  const names = new Set<string>()
  for (const { name } of tools) {
    if (names.has(name)) throw new CacheDisciplineError(`tool "${name}" is registered twice`)
    names.add(name)
  }
  return tools
    .toSorted((a, b) => (a.name < b.name ? -1 : 1))
    .map(({ name, description, input_schema }) => ({
      name,
      description,
      input_schema: sortKeysDeep(input_schema),
    }))
}

export function serializeServerTools(tools: readonly ServerTool[]): ServerTool[] {
  const key = ({ name, type }: ServerTool) => `${name}\0${type}`
  return tools.map(sortKeysDeep).toSorted((a, b) => key(a).localeCompare(key(b)))
}

/** A copy whose objects have their keys in code-unit order at every depth. */
function sortKeysDeep<T>(value: T): T {
  if (Array.isArray(value)) return value.map(sortKeysDeep) as T
  if (typeof value !== 'object' || value === null) return value
  const members = value as Record<string, unknown>
  return Object.fromEntries(
    Object.keys(members)
      .sort()
      .map(name => [name, sortKeysDeep(members[name])]),
  ) as T
}
