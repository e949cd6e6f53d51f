import type { ThreadItem, UserMessageItem } from '../../../shared/daemon/thread-items.ts'
import type { MessagePart } from '../../../shared/tasks/message-parts.ts'

/** The most parts that the main process takes in one message. */
const MAX_PARTS = 20

/** The message that began the newest turn, and those that steered it. */
export function lastUserMessages(thread: {
  items: readonly ThreadItem[]
  turns: readonly { id: string }[]
}): UserMessageItem[] {
  const messages = thread.items.filter(item => item.type === 'userMessage')
  const turnId = thread.turns.at(-1)?.id ?? messages.at(-1)?.turnId
  return messages.filter(message => message.turnId === turnId)
}

/** A retry deletes the turn with every message in it, so it has to send them all again. */
export function retryParts(messages: readonly UserMessageItem[]): MessagePart[] {
  const parts = messages.flatMap(message => message.parts)
  if (parts.length <= MAX_PARTS) return parts
  const text = parts.flatMap(part => (part.type === 'text' ? [part.text] : [])).join('\n\n')
  const others = parts.filter(part => part.type !== 'text')
  return text ? [{ v: 1, type: 'text', text }, ...others] : others
}
