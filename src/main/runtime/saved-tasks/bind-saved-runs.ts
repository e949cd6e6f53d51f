import {
  type DbHandle,
  finishRun,
  type MissionRun,
  missionRunForConversation,
  openRunForConversation,
  type RunOutcome,
} from '../../db/index.ts'
import { type TurnEnding, turnEnding } from '../missions/turn-ending.ts'
import type { CleanUp } from '../tasks/remove-task.ts'
import { log } from '../threads/logging.ts'
import type { TaskEvents } from '../threads/task-events.ts'

/** A run ends with the first turn of its task or, where that task is a Mission, with the Mission. */
export function bindSavedRuns(db: DbHandle, events: TaskEvents): void {
  events.on('turnEnded', ({ conversationId, turn }) =>
    closeSavedRunForTurn(db, conversationId, turnEnding(turn)),
  )
  events.on('missionEnded', mission => closeSavedRunForMission(db, mission))
}

/** A deleted task reports no end of its turn, and once its row is gone nothing leads to its run. */
export const closeSavedRunOfDeletedTask =
  (db: DbHandle): CleanUp =>
  async ({ conversationId }) => {
    closeSavedRun(db, conversationId, 'interrupted', null)
    return 0
  }

function closeSavedRunForTurn(db: DbHandle, conversationId: string, { outcome, error }: TurnEnding): void {
  if (missionRunForConversation(db, conversationId)) return
  closeSavedRun(db, conversationId, outcome, outcome === 'completed' ? null : error)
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
