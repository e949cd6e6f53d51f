import { reqText } from '../sqlite/columns.ts'
import type { DbHandle } from '../sqlite/handle.ts'

/**
 * Selects the tasks that wait for the person: for an answer, until the agent has it, or for the browser that was handed
 * over. An archived task waits for nobody. The plus before a column keeps SQLite from using its index, which would lead
 * it through all tasks to find the few.
 */
export const TASKS_AWAITING_PERSON = `
  SELECT id FROM conversations WHERE +archived_at IS NULL AND id IN (
    SELECT conversation_id FROM conversation_members WHERE thread_id IN (
      SELECT thread_id FROM pending_effects
      WHERE state = 'held' OR id IN (SELECT client_message_id FROM queued_turns)
      UNION ALL SELECT id FROM threads WHERE awaits_hand_back = 1
    )
  )`

export const tasksAwaitingPerson = (db: DbHandle): Set<string> =>
  new Set(db.all(TASKS_AWAITING_PERSON).map(row => reqText(row, 'id')))
