import { now, uuidv7 } from '../../../shared/identifiers.ts'
import type { SavedTaskRunSummary } from '../../../shared/tasks/tasks.ts'
import { optEnum, optInt, optText, reqInt, reqText } from '../sqlite/columns.ts'
import { type DbHandle, type Row, transaction } from '../sqlite/handle.ts'
import { updateRow } from '../sqlite/write-row.ts'
import { TASKS_AWAITING_PERSON } from '../tasks/awaiting-person.ts'
import { nextOccurrence } from './next-occurrence.ts'
import type { SavedTaskRecord } from './saved-tasks.ts'

/** One occurrence of a saved task. It is open until it has a `finishedAt`. */
export interface SavedTaskRun extends Omit<SavedTaskRunSummary, 'awaitsPerson'> {
  savedTaskId: string
  claimedAt: number
}

export type RunOutcome = NonNullable<SavedTaskRun['outcome']>

/**
 * Takes an occurrence, unless it was taken before: the table's unique index lets each fire once, also across a
 * relaunch. The schedule moves on to after now, so of several missed occurrences only the oldest gets a run.
 */
export function claimRun(
  db: DbHandle,
  task: SavedTaskRecord,
  scheduledFor: number,
  at = now(),
): SavedTaskRun | undefined {
  return transaction(db, () => {
    const claimed = db
      .prepare(
        `INSERT INTO saved_task_runs (id, saved_task_id, scheduled_for, claimed_at) VALUES (?, ?, ?, ?)
         ON CONFLICT (saved_task_id, scheduled_for) DO NOTHING RETURNING *`,
      )
      .get(uuidv7(at), task.id, scheduledFor, at)
    const next_run_at = nextOccurrence(task, Math.max(at, scheduledFor))
    // Also past an occurrence that was taken before (the clock was set back): else it would stay due for ever.
    updateRow(db, 'saved_tasks', task.id, {
      next_run_at,
      ...(claimed && { last_run_at: at, updated_at: at }),
    })
    return claimed && toRun(claimed)
  })
}

export const startRun = (db: DbHandle, id: string, conversationId: string, at = now()): void =>
  updateRow(db, 'saved_task_runs', id, { conversation_id: conversationId, started_at: at })

export const finishRun = (
  db: DbHandle,
  id: string,
  outcome: RunOutcome,
  error: string | null,
  at = now(),
): void => updateRow(db, 'saved_task_runs', id, { finished_at: at, outcome, error })

/** The newest occurrence first. */
export const listRuns = (db: DbHandle, savedTaskId: string): SavedTaskRun[] =>
  db
    .all(
      'SELECT * FROM saved_task_runs WHERE saved_task_id = ? ORDER BY scheduled_for DESC LIMIT 20',
      savedTaskId,
    )
    .map(toRun)

/** Why the newest run failed or was skipped; null if it was neither. */
export function lastFailure(db: DbHandle, savedTaskId: string): string | null {
  const newest = db
    .prepare('SELECT * FROM saved_task_runs WHERE saved_task_id = ? ORDER BY scheduled_for DESC LIMIT 1')
    .get(savedTaskId)
  const run = newest && toRun(newest)
  return run?.outcome === 'failed' || run?.outcome === 'skipped' ? run.error : null
}

export function openRunForConversation(db: DbHandle, conversationId: string): SavedTaskRun | undefined {
  const row = db
    .prepare(
      `SELECT * FROM saved_task_runs WHERE conversation_id = ? AND finished_at IS NULL
       ORDER BY claimed_at DESC, id DESC`,
    )
    .get(conversationId)
  return row && toRun(row)
}

/**
 * Closes the open runs but for some, and returns their number. A live Mission goes on, and so its run. One whose task
 * waits for the person goes on with their answer.
 */
export const reconcileInterruptedRuns = (db: DbHandle, except: string[], at = now()): number =>
  db
    .prepare(
      `UPDATE saved_task_runs SET finished_at = ?, outcome = 'interrupted'
       WHERE finished_at IS NULL AND id NOT IN (SELECT value FROM json_each(?))
         AND coalesce(conversation_id, '') NOT IN (${TASKS_AWAITING_PERSON}) AND NOT EXISTS (
         SELECT 1 FROM mission_runs
         WHERE mission_runs.conversation_id = saved_task_runs.conversation_id AND state IN ('running', 'needs_you')
       )`,
    )
    .run(at, JSON.stringify(except)).changes

const toRun = (row: Row): SavedTaskRun => ({
  id: reqText(row, 'id'),
  savedTaskId: reqText(row, 'saved_task_id'),
  conversationId: optText(row, 'conversation_id'),
  scheduledFor: reqInt(row, 'scheduled_for'),
  claimedAt: reqInt(row, 'claimed_at'),
  startedAt: optInt(row, 'started_at'),
  finishedAt: optInt(row, 'finished_at'),
  outcome: optEnum(row, 'outcome', ['completed', 'failed', 'interrupted', 'skipped']),
  error: optText(row, 'error'),
})
