import {
  type DbHandle,
  finishRun,
  type MissionRun,
  missionRunForConversation,
  openRunForConversation,
  type RunOutcome,
  tasksAwaitingPerson,
} from '../../db/index.ts'
import { turnEnding } from '../missions/turn-ending.ts'
import type { CleanUp } from '../tasks/remove-task.ts'
import { log } from '../threads/logging.ts'
import type { TaskEvents } from '../threads/task-events.ts'
import type { ThreadRegistry } from '../threads/thread-registry.ts'

/**
 * A run ends with the first turn of its task or, where that task is a Mission, with the Mission. While the task waits
 * for the person the run stays open: the turn that follows their answer ends it.
 */
export function bindSavedRuns(
  db: DbHandle,
  events: TaskEvents,
  threads: Pick<ThreadRegistry, 'isBusy' | 'conversationForThread'>,
): void {
  function closeForTask(conversationId: string, outcome: RunOutcome, error: string | null): void {
    if (!missionRunForConversation(db, conversationId)) closeSavedRun(db, conversationId, outcome, error)
  }
  const awaitsPerson = (conversationId: string) => tasksAwaitingPerson(db).has(conversationId)

  events.on('turnEnded', ({ conversationId, turn }) => {
    const { outcome, error } = turnEnding(turn)
    if (!awaitsPerson(conversationId))
      closeForTask(conversationId, outcome, outcome === 'completed' ? null : error)
  })
  // No turn follows a question that has expired, nor a stop while none runs.
  events.on('heldEffectClosed', ({ threadId }) => {
    const conversationId = threads.conversationForThread(threadId)
    if (conversationId && !threads.isBusy(threadId) && !awaitsPerson(conversationId))
      closeForTask(conversationId, 'interrupted', null)
  })
  events.on('taskStopped', ({ conversationId, threadId }) => {
    if (!threads.isBusy(threadId)) closeForTask(conversationId, 'interrupted', null)
  })
  events.on('missionEnded', mission => closeSavedRunForMission(db, mission))
}

/** A deleted task reports no end of its turn, and once its row is gone nothing leads to its run. */
export const closeSavedRunOfDeletedTask =
  (db: DbHandle): CleanUp =>
  async ({ conversationId }) => {
    closeSavedRun(db, conversationId, 'interrupted', null)
    return 0
  }

function closeSavedRunForMission(db: DbHandle, { conversationId, state, endedReason }: MissionRun): void {
  if (state === 'completed' || state === 'completed_warnings')
    closeSavedRun(db, conversationId, 'completed', null)
  else closeSavedRun(db, conversationId, state === 'stopped' ? 'interrupted' : 'failed', endedReason)
}

/** Does nothing for a task that no saved task started, or whose run is closed already. */
function closeSavedRun(
  db: DbHandle,
  conversationId: string,
  outcome: RunOutcome,
  error: string | null,
): void {
  const run = openRunForConversation(db, conversationId)
  if (!run) return
  finishRun(db, run.id, outcome, error)
  log.info('saved_task.run_closed', { conversationId, outcome })
}
