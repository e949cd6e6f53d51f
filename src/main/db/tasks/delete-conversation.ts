import { now } from '../../../shared/identifiers.ts'
import { appendAudit } from '../audit/audit-chain.ts'
import { deleteMessagesFtsForConversation } from '../search.ts'
import { type DbHandle, transaction } from '../sqlite/handle.ts'
import { conversationThreadIds } from './conversation-members.ts'

export interface ConversationDeletion {
  /** Whether there was such a task. */
  deleted: boolean
  messagesDeleted: number
  ftsRowsDeleted: number
  threadsDeleted: number
  /** The audit row that records the deletion. */
  auditSeq: number
  threadIds: string[]
}

/** Deletes a task with everything that hangs off it, and records that in the audit log. */
export function deleteConversation(db: DbHandle, id: string, at = now()): ConversationDeletion {
  const threadIds = conversationThreadIds(db, id)
  const outcome = transaction(db, () => {
    const messagesDeleted = db.prepare('DELETE FROM messages WHERE conversation_id = ?').run(id).changes
    const ftsRowsDeleted = deleteMessagesFtsForConversation(db, id)
    let threadsDeleted = 0
    for (const threadId of threadIds)
      threadsDeleted += db.prepare('DELETE FROM threads WHERE id = ?').run(threadId).changes
    const deleted = db.prepare('DELETE FROM conversations WHERE id = ?').run(id).changes > 0
    return { deleted, messagesDeleted, ftsRowsDeleted, threadsDeleted }
  })
  const { messagesDeleted, ftsRowsDeleted } = outcome
  // After the commit: `appendAudit` opens a transaction of its own, and transactions do not nest.
  const { record } = appendAudit(db, {
    at,
    actor: 'user',
    kind: 'purge',
    subject: `conversation:${id}`,
    payload: { conversationId: id, threadIds, messagesDeleted, ftsRowsDeleted },
  })
  return { ...outcome, auditSeq: record.seq, threadIds }
}
