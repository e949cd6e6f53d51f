/*
 * Turns a task into one that can be repeated, and lists, changes, runs and deletes such saved
 * tasks. The database holds the records and the scheduler acts on them, so every method that
 * writes a record refreshes the scheduler afterwards. Summaries are put together on reading, with
 * the last failure or the waiting state looked up at that moment.
 */
import { isDeepStrictEqual } from 'node:util'
import type { SavedTaskRunSummary, SavedTaskSummary } from '../../../shared/tasks/tasks.ts'
import {
  createSavedTask,
  type DbHandle,
  deleteSavedTask,
  lastFailure,
  listRuns,
  listSavedTasks,
  type SavedTaskRecord,
  type SavedTaskRun,
  tasksAwaitingPerson,
  threadForConversation,
  updateSavedTask,
} from '../../db/index.ts'
import type { SavedTasksService } from '../../ipc/services.ts'
import { firstInstruction } from '../saved-tasks/first-instruction.ts'
import type { SavedTaskScheduler } from '../saved-tasks/scheduler.ts'
import { requireConversation } from '../tasks/conversation-summary.ts'

export interface SavedTasksFacadeOptions {
  db: DbHandle
  scheduler: SavedTaskScheduler
  /** Where tasks without a folder of their own work. */
  defaultWorkspace: string
}

export const savedTasksFacade = ({
  db,
  scheduler,
  defaultWorkspace,
}: SavedTasksFacadeOptions): SavedTasksService => ({
  list: async () => listSavedTasks(db).map(saved => toSavedTaskSummary(db, saved)),

  async runs(savedTaskId) {
    // One set serves all the runs, instead of a query for each.
    const waiting = tasksAwaitingPerson(db)
    return listRuns(db, savedTaskId).map(run => toSavedTaskRunSummary(run, waiting))
  },

  async save({ conversationId, title, instruction: given, ...schedule }) {
    const source = requireConversation(db, conversationId)
    // Only an instruction that is left out falls back to the task's first one. An empty one given
    // by the caller is kept here and refused by the next check.
    const instruction = given ?? firstInstruction(db, conversationId)
    if (!instruction) throw new Error('This task has no instruction to repeat yet.')
    // A conversation without a thread counts as working in the default workspace. That folder is
    // stored as null below, so the record does not tie itself to the path.
    const cwd = threadForConversation(db, conversationId)?.cwd ?? defaultWorkspace
    // Order matters in this object: manual is the default that a given schedule replaces, while
    // the fields after the spread take precedence over it.
    const wanted = {
      schedule: 'manual' as const,
      ...schedule,
      title: title ?? source.title ?? 'Saved task',
      instruction,
      workspacePath: cwd === defaultWorkspace ? null : cwd,
      webEnabled: source.webEnabled,
      modelAlias: source.modelAlias,
    }
    // Every answer offers to save its task. Saved twice, it would run twice.
    const isThere = (saved: SavedTaskRecord) =>
      isDeepStrictEqual({ ...saved, ...wanted, state: 'enabled' }, saved)
    // The comparison lays the wanted fields and the enabled state over a stored record and asks
    // whether that changes anything. A record with another title, or one that is not enabled,
    // therefore does not match and a new one is created. The source conversation is not compared,
    // so the same wish from another task finds the existing record.
    const saved =
      listSavedTasks(db).find(isThere) ??
      createSavedTask(db, { ...wanted, sourceConversationId: conversationId })
    scheduler.refresh()
    return toSavedTaskSummary(db, saved)
  },

  async update({ savedTaskId, ...patch }) {
    const saved = updateSavedTask(db, savedTaskId, patch)
    scheduler.refresh()
    return toSavedTaskSummary(db, saved)
  },

  async remove(savedTaskId) {
    deleteSavedTask(db, savedTaskId)
    scheduler.refresh()
  },

  runNow: savedTaskId => scheduler.runNow(savedTaskId),
})

function toSavedTaskSummary(db: DbHandle, record: SavedTaskRecord): SavedTaskSummary {
  // The three named fields are taken out only to keep them from the summary.
  const { modelAlias, createdAt, updatedAt, ...summary } = record
  return { ...summary, lastFailure: lastFailure(db, record.id) }
}

function toSavedTaskRunSummary(run: SavedTaskRun, waiting: ReadonlySet<string>): SavedTaskRunSummary {
  const { savedTaskId, claimedAt, ...summary } = run
  return { ...summary, awaitsPerson: waiting.has(run.conversationId ?? '') }
}
