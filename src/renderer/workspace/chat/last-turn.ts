/*
 * Picks a user message out of a thread by the newest turn's id, so that one sent later into the
 * same turn is passed over.
 */
import type { ThreadItem, UserMessageItem } from '../../../shared/daemon/thread-items.ts'

/** The message that began the newest turn. */
export function lastUserMessage(thread: {
  items: readonly ThreadItem[]
  turns: readonly { id: string }[]
}): UserMessageItem | undefined {
  const messages = thread.items.filter(item => item.type === 'userMessage')
  // While no turns are listed, the last message tells the turn. A listed turn without a message
  // gives undefined, not an older turn's message.
  const turnId = thread.turns.at(-1)?.id ?? messages.at(-1)?.turnId
  return messages.find(message => message.turnId === turnId)
}
