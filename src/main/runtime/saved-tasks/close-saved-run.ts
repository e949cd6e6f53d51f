import {
  type DbHandle,
  finishRun,
  type MissionRun,
  missionRunForConversation,
  openRunForConversation,
  type RunOutcome,
} from '../../db/index.ts'
import { createLogger } from '../../log/index.ts'
import type { TurnEnding } from '../missions/turn-ending.ts'

const log = createLogger('runtime')

/** A run ends with the first turn of its task, unless that task is a Mission. */
export function closeSavedRunForTurn(
  db: DbHandle,
  conversationId: string,
  { outcome, error }: TurnEnding,
): void {
  if (missionRunForConversation(db, conversationId)) return
  closeSavedRun(db, conversationId, outcome, outcome === 'completed' ? null : error)
}

export function closeSavedRunForMission(
  db: DbHandle,
  { conversationId, state, endedReason }: MissionRun,
): void {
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
