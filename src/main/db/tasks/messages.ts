/*
 * Stores the messages of tasks and reads them back as typed records. A write checks the parts,
 * then inserts the row and updates the task's time in one transaction, and returns the row as read
 * back. Whole messages are read through `toMessage`, which replaces JSON that cannot be decoded
 * with an empty value. Pages follow the sequence numbers, whereas `messageIdsSince` goes by time.
 */
import { now, uuidv7 } from '../../../shared/identifiers.ts'
import type { MessagePart } from '../../../shared/tasks/message-parts.ts'
import {
  decodeJsonColumn,
  encodeJsonColumn,
  optInt,
  optText,
  type RemoteAuthorProfile,
  reactionsSchema,
  remoteAuthorProfileSchema,
  reqInt,
  reqText,
  stringArraySchema,
} from '../sqlite/columns.ts'
import { type DbHandle, type Row, transaction } from '../sqlite/handle.ts'
import { pageLimit, whereGiven } from '../sqlite/list-query.ts'
import { insertRow } from '../sqlite/write-row.ts'
import { messagePartsSchema } from './stored-message-parts.ts'

export interface MessageRecord {
  id: string
  conversationId: string
  /** Counts from 1 within the task and gives the order; the time may differ from it. */
  sequence: number
  authorId: string
  parts: MessagePart[]
  suggestedReplies: string[]
  replyToMessageId: string | null
  forwardedFromMessageId: string | null
  reactions: Record<string, string[]>
  accountConversationId: string | null
  remoteAuthorProfile: RemoteAuthorProfile | null
  remoteMessageId: string | null
  /** What produced it. The message stays readable when they are gone. */
  threadId: string | null
  turnId: string | null
  createdAt: number
}

/**
 * The number and the time are left out because `appendMessage` sets them itself; an id may be
 * brought along.
 */
export type NewMessage = Pick<MessageRecord, 'conversationId' | 'authorId' | 'parts'> &
  Partial<Omit<MessageRecord, 'sequence' | 'createdAt'>>

/** Adds a message at the end of its task, which counts as activity of the task. */
export function appendMessage(db: DbHandle, message: NewMessage, at = now()): MessageRecord {
  const { id = uuidv7(at), conversationId, remoteAuthorProfile } = message
  // Throws on a part of unknown shape before anything is written. The parsed value is what gets
  // stored, without keys that the schema does not name.
  const parts = messagePartsSchema.parse(message.parts)
  // The number, the insert and the task's new time belong together: if one step throws, none of
  // them remains. Transactions do not nest, so a caller must not have one open already.
  return transaction(db, () => {
    insertRow(db, 'messages', {
      id,
      conversation_id: conversationId,
      sequence: nextSequence(db, conversationId),
      author_id: message.authorId,
      parts: encodeJsonColumn(parts),
      suggested_replies: encodeJsonColumn(message.suggestedReplies ?? []),
      reply_to_message_id: message.replyToMessageId ?? null,
      forwarded_from_message_id: message.forwardedFromMessageId ?? null,
      reactions: encodeJsonColumn(message.reactions ?? {}),
      account_conversation_id: message.accountConversationId ?? null,
      remote_author_profile: remoteAuthorProfile ? encodeJsonColumn(remoteAuthorProfile) : null,
      remote_message_id: message.remoteMessageId ?? null,
      thread_id: message.threadId ?? null,
      turn_id: message.turnId ?? null,
      created_at: at,
    })
    db.prepare('UPDATE conversations SET updated_at = ? WHERE id = ?').run(at, conversationId)
    // Reading the row back gives the caller the same decoded record that a later `getMessage`
    // returns, with defaults filled in.
    const stored = getMessage(db, id)
    if (!stored) throw new Error(`messages: ${id} vanished immediately after insert`)
    return stored
  })
}

/**
 * For a task without messages `max` yields null, which counts as 0, so the first number is 1. Gaps
 * stay open: after 1, 3, 4, 5 comes 6. If the last message was deleted, its number is given out
 * again.
 */
function nextSequence(db: DbHandle, conversationId: string): number {
  const last = db
    .prepare('SELECT max(sequence) AS sequence FROM messages WHERE conversation_id = ?')
    .get(conversationId)
  return (optInt(last ?? {}, 'sequence') ?? 0) + 1
}

export function getMessage(db: DbHandle, id: string): MessageRecord | undefined {
  const row = db.prepare('SELECT * FROM messages WHERE id = ?').get(id)
  return row && toMessage(row)
}

/**
 * Both bounds are exclusive and can be combined: after 2 and before 5 gives 3 and 4.
 */
export interface MessagePage {
  beforeSequence?: number
  afterSequence?: number
  limit?: number
}

/** The newest messages, or those right after `afterSequence`; the oldest of the page first either way. */
export function listMessages(db: DbHandle, conversationId: string, page: MessagePage = {}): MessageRecord[] {
  const { beforeSequence, afterSequence, limit = 100 } = page
  const { where, values } = whereGiven({ 'sequence < ?': beforeSequence, 'sequence > ?': afterSequence })
  // Compared with undefined because 0 is a real bound: it starts a forward page at the first
  // message.
  const forward = afterSequence !== undefined
  const messages = db
    .all(
      `SELECT * FROM messages WHERE conversation_id = ? AND ${where}
       ORDER BY sequence ${forward ? 'ASC' : 'DESC'} LIMIT ?`,
      conversationId,
      ...values,
      pageLimit(limit, 1000),
    )
    .map(toMessage)
  // Backwards, the query takes the newest first so that the limit cuts off the old end. Of 1 to 5
  // with a limit of 2 it reads 5, 4, and reversing gives 4, 5.
  return forward ? messages : messages.reverse()
}

/** Of what was said after that. */
export const messageIdsSince = (db: DbHandle, conversationId: string, at: number): string[] =>
  db
    .all('SELECT id FROM messages WHERE conversation_id = ? AND created_at > ?', conversationId, at)
    .map(row => reqText(row, 'id'))

/** Deletes what the named turns of a thread said, and returns the number of messages. */
export const deleteMessagesForTurns = (db: DbHandle, threadId: string, turnIds: readonly string[]): number =>
  db
    .prepare('DELETE FROM messages WHERE thread_id = ? AND turn_id IN (SELECT value FROM json_each(?))')
    .run(threadId, JSON.stringify(turnIds)).changes

/**
 * Each JSON column is decoded separately with its own fallback, so damage in one costs that field
 * and not the message. A missing creation time reads as 0.
 */
const toMessage = (row: Row): MessageRecord => ({
  id: reqText(row, 'id'),
  conversationId: reqText(row, 'conversation_id'),
  sequence: reqInt(row, 'sequence'),
  authorId: reqText(row, 'author_id'),
  parts: decodeJsonColumn(messagePartsSchema, optText(row, 'parts'), []),
  suggestedReplies: decodeJsonColumn(stringArraySchema, optText(row, 'suggested_replies'), []),
  replyToMessageId: optText(row, 'reply_to_message_id'),
  forwardedFromMessageId: optText(row, 'forwarded_from_message_id'),
  reactions: decodeJsonColumn(reactionsSchema, optText(row, 'reactions'), {}),
  accountConversationId: optText(row, 'account_conversation_id'),
  remoteAuthorProfile: decodeJsonColumn(
    remoteAuthorProfileSchema,
    optText(row, 'remote_author_profile'),
    null,
  ),
  remoteMessageId: optText(row, 'remote_message_id'),
  threadId: optText(row, 'thread_id'),
  turnId: optText(row, 'turn_id'),
  createdAt: optInt(row, 'created_at') ?? 0,
})
