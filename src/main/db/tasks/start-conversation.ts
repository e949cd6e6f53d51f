/*
 * Creates a task in one transaction: first the conversation, then the thread that takes its
 * settings, then the memberships that tie the two together. Each step needs ids or values from the
 * one before, and all rows share the time `at`.
 */
import { now } from '../../../shared/identifiers.ts'
import { type DbHandle, transaction } from '../sqlite/handle.ts'
import { type ConversationMember, listMembers, putMember } from './conversation-members.ts'
import { type ConversationInput, type ConversationRecord, createConversation } from './conversations.ts'
import { insertThreadRow, type ThreadRecord } from './threads.ts'

export interface ConversationStartInput extends ConversationInput {
  /** The daemon's thread. */
  threadId?: string
  threadName?: string | null
  cwd: string
  attended?: boolean
  userEntityId: string
  agentEntityId: string
  browserProfileId?: string | null
}

export interface StartedConversation {
  conversation: ConversationRecord
  thread: ThreadRecord
  members: ConversationMember[]
}

/** Stores a task with its thread and its two members, or nothing of them. */
export function startConversation(
  db: DbHandle,
  input: ConversationStartInput,
  at = now(),
): StartedConversation {
  return transaction(db, () => {
    const conversation = createConversation(db, input, at)
    // Project, model and effort come from the stored conversation, not from the input, so the
    // thread starts with the same values as its task. Unlike `insertThreadRow`, which defaults to
    // unattended, a task started here is attended unless the input says otherwise.
    const thread = insertThreadRow(
      db,
      {
        id: input.threadId,
        name: input.threadName,
        projectId: conversation.projectId,
        cwd: input.cwd,
        attended: input.attended ?? true,
        modelAlias: conversation.modelAlias,
        effort: conversation.effort,
      },
      at,
    )
    const conversationId = conversation.id
    putMember(
      db,
      { conversationId, entityId: input.userEntityId, threadId: null, browserProfileId: null },
      at,
    )
    // Only the agent's membership names the thread; `getThreadForMember` finds a task's thread
    // through this link.
    putMember(
      db,
      {
        conversationId,
        entityId: input.agentEntityId,
        threadId: thread.id,
        browserProfileId: input.browserProfileId ?? null,
      },
      at,
    )
    return { conversation, thread, members: listMembers(db, conversationId) }
  })
}
