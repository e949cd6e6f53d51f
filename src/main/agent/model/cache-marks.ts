import { isRecord } from '../../../shared/is-record.ts'

/** What the provider takes no mark on. */
const UNMARKABLE = ['thinking', 'redacted_thinking', 'fallback']

/**
 * Marks the end of a conversation, up to which the provider then caches the request for the next one. To find what it
 * cached, it looks back only 20 blocks from a mark, and a step with many tool calls adds more. So the end of the
 * previous request, which is what the last answer followed, keeps its mark. The third mark is for long conversations:
 * the provider leaves out all but the last three tool results there, so what it cached holds only up to those.
 */
export function withCacheMarks(messages: unknown): unknown {
  if (!Array.isArray(messages)) return messages
  const answers = messages.flatMap((message, at) =>
    isRecord(message) && message.role === 'assistant' ? [at] : [],
  )
  const ends = [messages.length, answers.at(-1), answers.at(-3)].map(next => (next ?? 0) - 1)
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
