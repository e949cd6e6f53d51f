import type { AgentMessageItem, ThreadItem } from './thread-items.ts'

/**
 * The message of each turn that answers the person: the last final one with text. A model may also say all in the same
 * breath as its last tool call, and then end with an empty message. The last that it said is the answer then.
 */
export function turnAnswers(items: Iterable<ThreadItem>): ReadonlySet<AgentMessageItem> {
  const answers = new Map<string, AgentMessageItem>()
  for (const item of items) {
    if (item.type !== 'agentMessage' || !item.text.trim()) continue
    if (item.phase === 'final' || answers.get(item.turnId)?.phase !== 'final') answers.set(item.turnId, item)
  }
  return new Set(answers.values())
}
