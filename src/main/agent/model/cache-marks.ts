import { isRecord } from '../../../shared/is-record.ts'

/** What the provider takes no mark on. */
const UNMARKABLE = ['thinking', 'redacted_thinking', 'fallback']

/**
 * Marks the end of a conversation, up to which the provider then caches the request for the next one. To find what it
 * cached, it looks back only 20 blocks from a mark, and a step with many tool calls adds more. So the end of the
 * previous request, which is what the last answer followed, keeps its mark.
 */
export function withCacheMarks(messages: unknown): unknown {
  if (!Array.isArray(messages)) return messages
  const answer = messages.findLastIndex(message => isRecord(message) && message.role === 'assistant')
  const ends = [answer - 1, messages.length - 1]
  return messages.map((message, at) => (ends.includes(at) ? marked(message) : message))
}

function marked(message: unknown): unknown {
  if (!isRecord(message) || !Array.isArray(message.content)) return message
  const { content } = message
  const last = content.findLastIndex(block => isRecord(block) && !UNMARKABLE.includes(String(block.type)))
  if (last < 0) return message
  const block = { ...content[last], cache_control: { type: 'ephemeral' } }
  return { ...message, content: content.with(last, block) }
}
