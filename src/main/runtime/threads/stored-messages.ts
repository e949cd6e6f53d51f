/** The database's copy of what was said in a task. It feeds lists, search and export, and stands in for the daemon. */

import type { AgentMessageItem, ThreadItem } from '../../../shared/daemon/thread-items.ts'
import type { TurnRecord } from '../../../shared/daemon/threads.ts'
import { LOCAL_AGENT_ID, LOCAL_USER_ID } from '../../../shared/identifiers.ts'
import type { MessagePart } from '../../../shared/tasks/message-parts.ts'
import { EMPTY_USAGE } from '../../../shared/usage.ts'
import { appendMessage, type DbHandle, getMessage, listMessages, markUserMessage } from '../../db/index.ts'
import { messagesToItems } from '../../documents/export/transcript.ts'
import { attempt } from './logging.ts'

/** Stores a message once, under its item's id. It never fails: the daemon's log holds the message too. */
export function persistItem(db: DbHandle, conversationId: string, threadId: string, item: ThreadItem): void {
  if (item.type !== 'userMessage' && item.type !== 'agentMessage') return
  // A step that only calls tools says nothing, and would blank the task's preview.
  if (item.type === 'agentMessage' && !item.text) return
  const { id, turnId, createdAt } = item
  const store = () => {
    if (getMessage(db, id)) return
    const said =
      item.type === 'userMessage'
        ? { authorId: LOCAL_USER_ID, parts: item.parts }
        : { authorId: LOCAL_AGENT_ID, parts: partsOf(item) }
    appendMessage(db, { id, conversationId, threadId, turnId, ...said }, createdAt)
    if (item.type === 'userMessage') markUserMessage(db, threadId, createdAt)
  }
  attempt('message.store_failed', store, { threadId, itemId: id })
}

const partsOf = ({ text, citations = [] }: AgentMessageItem): MessagePart[] => [
  { v: 1, type: 'text', text },
  ...citations.map(citation => ({ v: 1, type: 'citation', citation }) as const),
]

export const messagesAsItems = (db: DbHandle, conversationId: string): ThreadItem[] =>
  messagesToItems(listMessages(db, conversationId, { limit: 1000 }))

/** The turns that stored messages imply. How they ended is not stored, so all count as completed. */
export function syntheticTurns(items: readonly ThreadItem[], threadId: string): TurnRecord[] {
  const turns = new Map<string, TurnRecord>()
  for (const { turnId: id, createdAt } of items) {
    const { startedAt = createdAt, completedAt = createdAt } = turns.get(id) ?? {}
    turns.set(id, {
      id,
      threadId,
      status: 'completed',
      startedAt: Math.min(startedAt, createdAt),
      completedAt: Math.max(completedAt, createdAt),
      usage: EMPTY_USAGE,
    })
  }
  return [...turns.values()]
}
