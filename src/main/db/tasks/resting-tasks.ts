import { reqText } from '../sqlite/columns.ts'
import type { DbHandle } from '../sqlite/handle.ts'

/**
 * Puts a task to rest: it starts nothing by itself until the person goes on in the task `restsWith`. That is the task
 * itself or, if it was archived along with the one that created it, that one.
 */
export function putToRest(db: DbHandle, threadId: string, restsWith: string): void {
  db.prepare('UPDATE threads SET rests_with = ? WHERE id = ?').run(restsWith, threadId)
}

/** The person goes on in a task. Returns its thread, and those that rested with it. */
export const endRest = (db: DbHandle, threadId: string, conversationId: string): string[] =>
  db
    .all(
      'UPDATE threads SET rests_with = NULL, relayed_messages = 0 WHERE id = ? OR rests_with = ? RETURNING id',
      threadId,
      conversationId,
    )
    .map(row => reqText(row, 'id'))

/**
 * Counts a message from a turn that another task's message began. False once there were as many as may be since the
 * person last went on in the thread's task.
 */
export const countRelayedMessage = (db: DbHandle, threadId: string, most: number): boolean =>
  db
    .prepare(
      'UPDATE threads SET relayed_messages = relayed_messages + 1 WHERE id = ? AND relayed_messages < ?',
    )
    .run(threadId, most).changes > 0
