import { LOCAL_AGENT_ID } from '../../../shared/identifiers.ts'
import { EFFORT_LEVELS } from '../../../shared/model-routes.ts'
import type { MessagePart } from '../../../shared/tasks/message-parts.ts'
import { decodeJsonColumn, optEnum, optText, reqInt, reqText } from '../sqlite/columns.ts'
import type { DbHandle, Row } from '../sqlite/handle.ts'
import { messagePartsSchema } from './stored-message-parts.ts'
import { MODEL_ALIASES, type ThreadRecord } from './threads.ts'

/** What a list shows of a task beside its own row. */
export interface ConversationOverview {
  thread: Pick<ThreadRecord, 'id' | 'cwd' | 'modelAlias' | 'effort'> | undefined
  /** Empty when the task has no message. */
  newestParts: MessagePart[]
  queuedTurns: number
}

const NEWEST_PARTS =
  'SELECT parts FROM messages WHERE conversation_id = task.id ORDER BY sequence DESC LIMIT 1'

/** One narrow query in place of three whole records: the interface lists its tasks again at every change. */
export function conversationOverview(db: DbHandle, conversationId: string): ConversationOverview {
  // What cannot be read must not hide its task, and with it the whole list.
  for (const parts of [NEWEST_PARTS, 'NULL']) {
    try {
      return toOverview(
        db
          .prepare(
            `SELECT threads.id, cwd, threads.model_alias, threads.effort, (${parts}) AS parts,
             (SELECT count(*) FROM queued_turns WHERE thread_id = threads.id) AS queued
           FROM (SELECT ? AS id) AS task
           LEFT JOIN conversation_members AS agent ON agent.conversation_id = task.id AND agent.entity_id = ?
           LEFT JOIN threads ON threads.id = agent.thread_id`,
          )
          .get(conversationId, LOCAL_AGENT_ID) ?? {},
      )
    } catch {}
  }
  return { thread: undefined, newestParts: [], queuedTurns: 0 }
}

function toOverview(row: Row): ConversationOverview {
  const id = optText(row, 'id')
  return {
    thread:
      id === null
        ? undefined
        : {
            id,
            cwd: reqText(row, 'cwd'),
            modelAlias: optEnum(row, 'model_alias', MODEL_ALIASES),
            effort: optEnum(row, 'effort', EFFORT_LEVELS),
          },
    newestParts: decodeJsonColumn(messagePartsSchema, optText(row, 'parts'), []),
    queuedTurns: reqInt(row, 'queued'),
  }
}
