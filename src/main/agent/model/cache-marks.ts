import { isRecord } from '../../../shared/is-record.ts'

/** What the provider takes no mark on. */
const UNMARKABLE = ['thinking', 'redacted_thinking', 'fallback']
const isMarkable = (type: string): boolean => !UNMARKABLE.includes(type)
const isFound = (type: string): boolean => /^web_.*_result$/.test(type)

/**
 * Marks the end of a conversation, up to which the provider then caches the request for the next one. To find what it
 * cached, it looks back only 20 blocks from a mark, and a step with many tool calls adds more. So the end of the
 * previous request, which is what the last answer followed, keeps its mark. If that answer has looked something up on
 * the web, the provider has cached what it found too, and each quote from it is a block: then the mark moves there. The
 * third mark is for long conversations: the provider leaves out all but the last three tool results there, so what it
 * cached holds only up to those.
 */
export function withCacheMarks(given: unknown): unknown {
  if (!Array.isArray(given)) return given
  const messages: unknown[] = [...given]

  /** Marks the last block of a message that is of a fitting type; returns whether there is one. */
  function mark(at: number, fits: (type: string) => boolean): boolean {
    const message = messages[at]
    if (!isRecord(message) || !Array.isArray(message.content)) return false
    const { content } = message
    const last = content.findLastIndex(block => isRecord(block) && fits(String(block.type)))
    if (last < 0) return false
    const block = { ...content[last], cache_control: { type: 'ephemeral' } }
    messages[at] = { ...message, content: content.with(last, block) }
    return true
  }

  const answers = given.flatMap((message, at) =>
    isRecord(message) && message.role === 'assistant' ? [at] : [],
  )
  const [lastAnswer = 0, earlierAnswer = 0] = [answers.at(-1), answers.at(-3)]
  mark(given.length - 1, isMarkable)
  if (!mark(lastAnswer, isFound)) mark(lastAnswer - 1, isMarkable)
  mark(earlierAnswer - 1, isMarkable)
  return messages
}
