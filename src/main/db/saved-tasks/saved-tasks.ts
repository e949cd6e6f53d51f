/*
 * Keeps saved tasks in the `saved_tasks` table, with `next_run_at` derived from each task's
 * schedule. Creating and updating lay the given schedule fields over a base shape, then count the
 * next occurrence from the present moment. Whatever runs the tasks finds them by that column:
 * `earliestNextRun` tells how long nothing is due, and `dueSavedTasks` returns those whose time
 * has come. A null there means that the task never comes due by itself.
 */
import { now, uuidv7 } from '../../../shared/identifiers.ts'
import {
  SAVED_TASK_SCHEDULES,
  type SavedTaskSummary,
  type ScheduleShape,
} from '../../../shared/tasks/tasks.ts'
import { boolValue, optEnum, optInt, optText, reqEnum, reqInt, reqText } from '../sqlite/columns.ts'
import type { DbHandle, Row } from '../sqlite/handle.ts'
import { insertRow, updateRow } from '../sqlite/write-row.ts'
import { MODEL_ALIASES, type ModelAlias } from '../tasks/threads.ts'
import { nextOccurrence } from './next-occurrence.ts'

/** An instruction that runs again, each time as a new task. */
export interface SavedTaskRecord extends Omit<SavedTaskSummary, 'lastFailure'> {
  /** Null takes the tier that the settings name when it runs. */
  modelAlias: ModelAlias | null
  createdAt: number
  /**
   * Orders the list. An edit moves it, and so does a claimed run, but a mere recount of the next
   * occurrence does not.
   */
  updatedAt: number
}

export type SavedTaskInput = Partial<ScheduleShape> &
  Pick<
    SavedTaskRecord,
    'sourceConversationId' | 'title' | 'instruction' | 'workspacePath' | 'webEnabled' | 'modelAlias'
  >

/**
 * The workspace, web access and model are not among these, so an update leaves them as they were
 * at creation.
 */
export type SavedTaskPatch = Partial<ScheduleShape & Pick<SavedTaskRecord, 'title' | 'instruction' | 'state'>>

/**
 * The base for a new task: an input without schedule fields becomes a manual task, whose
 * `next_run_at` is null.
 */
const MANUAL: ScheduleShape = {
  schedule: 'manual',
  scheduleHour: null,
  scheduleMinute: null,
  scheduleWeekday: null,
}

export function createSavedTask(db: DbHandle, input: SavedTaskInput, at = now()): SavedTaskRecord {
  const id = uuidv7(at)
  const shape = patchedSchedule(MANUAL, input)
  insertRow(db, 'saved_tasks', {
    id,
    source_conversation_id: input.sourceConversationId,
    title: input.title,
    instruction: input.instruction,
    workspace_path: input.workspacePath,
    web_enabled: boolValue(input.webEnabled),
    model_alias: input.modelAlias,
    ...scheduleColumns(shape),
    next_run_at: nextOccurrence(shape, at),
    created_at: at,
    updated_at: at,
  })
  // Read back rather than assembled here, because the insert leaves out columns such as `state`,
  // which the table fills in.
  const saved = getSavedTask(db, id)
  if (!saved) throw new Error(`saved_tasks: ${id} vanished immediately after insert`)
  return saved
}

/** Whatever changes, the next occurrence is counted from now on. */
export function updateSavedTask(
  db: DbHandle,
  id: string,
  patch: SavedTaskPatch,
  at = now(),
): SavedTaskRecord {
  // Throws for a missing task before anything is written.
  const current = requireSavedTask(db, id)
  // `title` and `instruction` may stay undefined, which leaves their columns alone. `state` needs
  // its present value, since it decides below whether there is a next run.
  const { title, instruction, state = current.state } = patch
  const shape = patchedSchedule(current, patch)
  // Pausing clears the next run, and enabling counts it from `at`, so nothing missed during the
  // pause is made up. A daily 09:00 task enabled again on Wednesday at 10:00 runs next on Thursday
  // at 09:00.
  updateRow(db, 'saved_tasks', id, {
    title,
    instruction,
    state,
    ...scheduleColumns(shape),
    next_run_at: state === 'paused' ? null : nextOccurrence(shape, at),
    updated_at: at,
  })
  return requireSavedTask(db, id)
}

function getSavedTask(db: DbHandle, id: string): SavedTaskRecord | undefined {
  const row = db.prepare('SELECT * FROM saved_tasks WHERE id = ?').get(id)
  return row && toSavedTask(row)
}

export function requireSavedTask(db: DbHandle, id: string): SavedTaskRecord {
  const saved = getSavedTask(db, id)
  if (!saved) throw new Error('That saved task no longer exists.')
  return saved
}

/** The latest changed first. */
export const listSavedTasks = (db: DbHandle): SavedTaskRecord[] =>
  db.all('SELECT * FROM saved_tasks ORDER BY updated_at DESC LIMIT 200').map(toSavedTask)

/**
 * An id without a row deletes nothing and raises no error.
 */
export function deleteSavedTask(db: DbHandle, id: string): void {
  db.prepare('DELETE FROM saved_tasks WHERE id = ?').run(id)
}

/** The one that has waited longest first. */
export const dueSavedTasks = (db: DbHandle, at = now()): SavedTaskRecord[] =>
  db
    .all(`SELECT * FROM saved_tasks WHERE state = 'enabled' AND next_run_at <= ? ORDER BY next_run_at`, at)
    .map(toSavedTask)

/**
 * Counts the occurrences to come anew. They were counted in the time zone and by the clock of that moment, and the
 * person may have flown since, or have set a clock right that was far ahead.
 */
export function recountNextRuns(db: DbHandle, at = now()): void {
  // Overdue tasks are left out on purpose. One due at 09:00 and not yet claimed at 09:05 would
  // otherwise jump to its next occurrence and lose this one.
  const coming = db
    .all(`SELECT * FROM saved_tasks WHERE state = 'enabled' AND next_run_at > ?`, at)
    .map(toSavedTask)
  for (const task of coming) {
    const next_run_at = nextOccurrence(task, at)
    if (next_run_at !== task.nextRunAt) updateRow(db, 'saved_tasks', task.id, { next_run_at })
  }
}

export function earliestNextRun(db: DbHandle): number | null {
  // `min()` yields one row even when no task qualifies, with null in it. An overdue task gives a
  // time in the past.
  const [row = {}] = db.all(`SELECT min(next_run_at) AS at FROM saved_tasks WHERE state = 'enabled'`)
  return optInt(row, 'at')
}

/** A field that the patch leaves out stays; null clears it. */
function patchedSchedule(current: ScheduleShape, patch: Partial<ScheduleShape>): ScheduleShape {
  // Defaults replace only undefined, so an explicit null gets through. With 09:30 daily stored, a
  // patch of hour 18 gives 18:30 daily; a patch of just `weekly` keeps 09:30 but has no weekday,
  // so there is no next run.
  const {
    schedule = current.schedule,
    scheduleHour = current.scheduleHour,
    scheduleMinute = current.scheduleMinute,
    scheduleWeekday = current.scheduleWeekday,
  } = patch
  return { schedule, scheduleHour, scheduleMinute, scheduleWeekday }
}

/**
 * Shared by insert and update, so that the four columns are written together and match the shape
 * that `next_run_at` was counted from.
 */
const scheduleColumns = (shape: ScheduleShape) => ({
  schedule: shape.schedule,
  schedule_hour: shape.scheduleHour,
  schedule_minute: shape.scheduleMinute,
  schedule_weekday: shape.scheduleWeekday,
})

const toSavedTask = (row: Row): SavedTaskRecord => ({
  id: reqText(row, 'id'),
  sourceConversationId: optText(row, 'source_conversation_id'),
  title: reqText(row, 'title'),
  instruction: reqText(row, 'instruction'),
  workspacePath: optText(row, 'workspace_path'),
  webEnabled: reqInt(row, 'web_enabled') === 1,
  modelAlias: optEnum(row, 'model_alias', MODEL_ALIASES),
  schedule: reqEnum(row, 'schedule', SAVED_TASK_SCHEDULES),
  scheduleHour: optInt(row, 'schedule_hour'),
  scheduleMinute: optInt(row, 'schedule_minute'),
  scheduleWeekday: optInt(row, 'schedule_weekday'),
  state: reqEnum(row, 'state', ['enabled', 'paused']),
  nextRunAt: optInt(row, 'next_run_at'),
  lastRunAt: optInt(row, 'last_run_at'),
  createdAt: reqInt(row, 'created_at'),
  updatedAt: reqInt(row, 'updated_at'),
})
