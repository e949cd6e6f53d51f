import { optInt, optText, reqBool, reqInt, reqText } from '../sqlite/columns.ts'
import type { DbHandle, Row } from '../sqlite/handle.ts'
import { upsertRow } from '../sqlite/write-row.ts'

/** An entity's part in a task. The agent's row names the thread that does the work; the person has none. */
export interface ConversationMember {
  conversationId: string
  entityId: string
  threadId: string | null
  browserProfileId: string | null
  read: boolean
  archivedAt: number | null
  joinedAt: number
}

/** Adds a member; one that takes part already only gets the new thread and browser profile. */
export function putMember(
  db: DbHandle,
  member: Pick<ConversationMember, 'conversationId' | 'entityId' | 'threadId' | 'browserProfileId'>,
  at: number,
): void {
  upsertRow(
    db,
    'conversation_members',
    {
      conversation_id: member.conversationId,
      entity_id: member.entityId,
      thread_id: member.threadId,
      browser_profile_id: member.browserProfileId,
      joined_at: at,
    },
    { key: ['conversation_id', 'entity_id'], keep: ['joined_at'] },
  )
}

export const listMembers = (db: DbHandle, conversationId: string): ConversationMember[] =>
  db
    .all('SELECT * FROM conversation_members WHERE conversation_id = ? ORDER BY joined_at', conversationId)
    .map(toMember)

export const conversationThreadIds = (db: DbHandle, conversationId: string): string[] =>
  db
    .all(
      `SELECT DISTINCT thread_id FROM conversation_members WHERE conversation_id = ? AND thread_id IS NOT NULL`,
      conversationId,
    )
    .map(row => reqText(row, 'thread_id'))

/** Which task each thread belongs to, by thread. */
export const tasksOfThreads = (db: DbHandle): Map<string, string> =>
  new Map(
    db
      .all('SELECT thread_id, conversation_id FROM conversation_members WHERE thread_id IS NOT NULL')
      .map(row => [reqText(row, 'thread_id'), reqText(row, 'conversation_id')]),
  )

const toMember = (row: Row): ConversationMember => ({
  conversationId: reqText(row, 'conversation_id'),
  entityId: reqText(row, 'entity_id'),
  threadId: optText(row, 'thread_id'),
  browserProfileId: optText(row, 'browser_profile_id'),
  read: reqBool(row, 'read'),
  archivedAt: optInt(row, 'archived_at'),
  joinedAt: reqInt(row, 'joined_at'),
})
