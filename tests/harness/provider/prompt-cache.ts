import { createHash } from 'node:crypto'
import type { RequestBody } from './provider-rules.ts'

/** From each mark the provider looks back over so many blocks for a beginning that it has cached. */
const LOOK_BACK = 20
/** It caches nothing shorter. */
const MIN_TOKENS = 4096
/** In a longer conversation it leaves out all tool results but the newest before it looks into its cache. */
const CLEAR_FROM_TOKENS = 100_000
const KEPT_RESULTS = 3

const tokensOf = (value: unknown): number => JSON.stringify(value).length / 4

function withoutOldResults(messages: RequestBody['messages']): RequestBody['messages'] {
  if (tokensOf(messages) <= CLEAR_FROM_TOKENS) return messages
  const results = messages.flatMap(({ content }) => content.filter(({ type }) => type === 'tool_result'))
  const old = new Set(results.slice(0, -KEPT_RESULTS))
  return messages.map(({ role, content }) => ({
    role,
    content: content.map(block => (old.has(block) ? { ...block, content: 'Cleared.' } : block)),
  }))
}

export interface CacheUse {
  read: number
  written: number
  uncached: number
}

/**
 * Keeps book of what the provider has cached: whole beginnings of requests, each up to a block with a mark. Returns how
 * many tokens of a request came from there.
 */
export function promptCache(): (request: RequestBody) => CacheUse {
  const cached = new Set<string>()

  return ({ tools = [], system, messages }) => {
    const hash = createHash('sha256')
    let tokens = 0
    const ends = [
      ...tools,
      ...system,
      ...withoutOldResults(messages).flatMap(({ role, content }) =>
        content.map(block => ({ role, ...block })),
      ),
    ].map(block => {
      const { cache_control: mark, ...content } = block as { type?: string; cache_control?: object }
      tokens += tokensOf(content)
      const prefix = hash.update(JSON.stringify(content)).copy().digest('hex')
      return { type: `${content.type}`, tokens, isMarked: mark !== undefined, prefix }
    })
    // While it answers it caches what it finds on the web, for it reads on from there.
    const result = ends.findLast(({ type }) => /^web_.*_result$/.test(type))
    if (result) cached.add(result.prefix)
    const marks = ends.flatMap((end, at) => (end.isMarked && end.tokens >= MIN_TOKENS ? [at] : []))
    const found = marks
      .flatMap(at => ends.slice(Math.max(0, at - LOOK_BACK + 1), at + 1))
      .filter(({ prefix }) => cached.has(prefix))
    const read = Math.max(0, ...found.map(end => end.tokens))
    const known = Math.max(read, ...marks.map(at => ends[at]?.tokens ?? 0))
    for (const at of marks) cached.add(ends[at]?.prefix ?? '')
    return { read, written: known - read, uncached: tokens - known }
  }
}
