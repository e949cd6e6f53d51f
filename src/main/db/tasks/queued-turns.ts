import { now, uuidv7 } from '../../../shared/identifiers.ts'
import type { MessagePart } from '../../../shared/tasks/message-parts.ts'
import {
  decodeJsonColumn,
  encodeJsonColumn,
  knownEnum,
  optInt,
  optText,
  reqInt,
  reqText,
} from '../sqlite/columns.ts'
import { type DbHandle, type Row, transaction } from '../sqlite/handle.ts'
import { countRows, pageLimit } from '../sqlite/list-query.ts'
import { insertRow } from '../sqlite/write-row.ts'
import { CONVERSATION_EFFORTS, type ConversationEffort } from './conversations.ts'
import { messagePartsSchema } from './stored-message-parts.ts'
import { MODEL_ALIASES, type ModelAlias } from './threads.ts'

/** A message that waits until its thread is free. A thread's queue is in the order of its times, then ids. */
export interface QueuedTurn {
  id: string
  conversationId: string
  threadId: string
  /** Given by the sender, so that a message sent twice is queued once. */
  clientMessageId: string
  parts: MessagePart[]
  tier: ModelAlias | null
  effort: ConversationEffort | null
  /** The manager queues what the runtime itself has to say. */
  source: 'human' | 'manager'
  createdAt: number
}

export type QueuedTurnInput = Pick<QueuedTurn, 'conversationId' | 'threadId' | 'clientMessageId' | 'parts'> &
  Partial<Omit<QueuedTurn, 'createdAt'>>

export interface QueueEntry {
  item: QueuedTurn
  /** 1 for the head of the queue. */
  position: number
}

/** Queues a message, unless one with its client message id waits already: then that one is the answer. */
export function enqueueQueuedTurn(db: DbHandle, input: QueuedTurnInput, at = now()): QueueEntry {
  return transaction(db, () => {
    const waiting = db
      .prepare('SELECT * FROM queued_turns WHERE client_message_id = ?')
      .get(input.clientMessageId)
    const item = waiting
      ? toQueuedTurn(waiting)
      : insertQueuedTurn(db, input, timeAtEnd(db, input.threadId, at))
    return { item, position: queuePosition(db, item) }
  })
}

/** Ids of one millisecond sort at random, and the clock may be set back: either would shuffle a queue. */
function timeAtEnd(db: DbHandle, threadId: string, at: number): number {
  const newest = db
    .prepare('SELECT max(created_at) AS at FROM queued_turns WHERE thread_id = ?')
    .get(threadId)
  return Math.max(at, (optInt(newest ?? {}, 'at') ?? 0) + 1)
}

function insertQueuedTurn(db: DbHandle, input: QueuedTurnInput, at = now()): QueuedTurn {
  const { id = uuidv7(at) } = input
  insertRow(db, 'queued_turns', {
    id,
    conversation_id: input.conversationId,
    thread_id: input.threadId,
    client_message_id: input.clientMessageId,
    parts: encodeJsonColumn(messagePartsSchema.parse(input.parts)),
    model_alias: input.tier ?? null,
    effort: input.effort ?? null,
    source: input.source ?? 'human',
    created_at: at,
  })
  const row = db.prepare('SELECT * FROM queued_turns WHERE id = ?').get(id)
  if (!row) throw new Error('The queued message vanished immediately after it was saved.')
  return toQueuedTurn(row)
}

const queuePosition = (db: DbHandle, { threadId, createdAt, id }: QueuedTurn): number =>
  countRows(db, 'queued_turns WHERE thread_id = ? AND (created_at, id) <= (?, ?)', threadId, createdAt, id)

export const peekQueuedTurn = (db: DbHandle, threadId: string): QueuedTurn | undefined =>
  listQueuedTurns(db, threadId, 1)[0]

export const listQueuedTurns = (db: DbHandle, threadId: string, limit = 50): QueuedTurn[] =>
  db
    .all(
      'SELECT * FROM queued_turns WHERE thread_id = ? ORDER BY created_at, id LIMIT ?',
      threadId,
      pageLimit(limit, 200),
    )
    .map(toQueuedTurn)

export const deleteQueuedTurn = (db: DbHandle, id: string): boolean =>
  db.prepare('DELETE FROM queued_turns WHERE id = ?').run(id).changes > 0

export const clearQueuedTurns = (db: DbHandle, threadId: string): number =>
  db.prepare('DELETE FROM queued_turns WHERE thread_id = ?').run(threadId).changes

export const countQueuedTurns = (db: DbHandle, threadId: string): number =>
  countRows(db, 'queued_turns WHERE thread_id = ?', threadId)

/** The threads in which messages wait, also behind a failed turn, but not those of tasks at rest. */
export const listQueuedThreadIds = (db: DbHandle): string[] =>
  db
    .all(
      `SELECT DISTINCT thread_id FROM queued_turns JOIN threads ON threads.id = thread_id
       WHERE rests_with IS NULL ORDER BY thread_id`,
    )
    .map(row => reqText(row, 'thread_id'))

const toQueuedTurn = (row: Row): QueuedTurn => ({
  id: reqText(row, 'id'),
  conversationId: reqText(row, 'conversation_id'),
  threadId: reqText(row, 'thread_id'),
  clientMessageId: reqText(row, 'client_message_id'),
  parts: decodeJsonColumn(messagePartsSchema, optText(row, 'parts'), []),
  tier: knownEnum(row, 'model_alias', MODEL_ALIASES),
  effort: knownEnum(row, 'effort', CONVERSATION_EFFORTS),
  source: reqText(row, 'source') === 'manager' ? 'manager' : 'human',
  createdAt: reqInt(row, 'created_at'),
})
