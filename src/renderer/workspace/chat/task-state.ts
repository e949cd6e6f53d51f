import { type DisplayTurn, isWorking } from '../../../shared/daemon/threads.ts'
import type { MissionSnapshot } from '../../../shared/tasks/missions.ts'
import type { ConversationSummary } from '../../../shared/tasks/tasks.ts'
import { isMissionFinished } from '../../conversation/mission/mission-text.ts'
import { deriveReceiptFacts, hasReceiptToShow } from '../../conversation/mission/receipt.ts'
import type { ThreadStreamSnapshot } from '../../conversation/stream/thread-stream-store.ts'
import type { TurnBucket } from '../../conversation/stream/turn-buckets.ts'
import { isPaused } from '../../conversation/turn/turn-ending.ts'
import { COPY } from '../../foundation/copy/index.ts'

/** A task's record. A page that was opened outside the application knows only the id. */
export type ShownTask = Pick<ConversationSummary, 'id'> & Partial<ConversationSummary>

export const workedMs = (turns: readonly DisplayTurn[]): number =>
  turns.reduce((sum, { startedAt, completedAt = startedAt }) => sum + completedAt - startedAt, 0)

/** The Mission whose end the turn has to tell; a turn that began later is told by itself. */
export const missionToTell = (
  turn: DisplayTurn | undefined,
  mission: MissionSnapshot | null,
): MissionSnapshot | null => ((turn?.startedAt ?? 0) > (mission?.endedAt ?? Infinity) ? null : mission)

/** Whether the task ends in a receipt. */
export function isDelivered(last: TurnBucket | undefined, mission: MissionSnapshot | null): boolean {
  if (!last || (last.turn?.status !== 'completed' && !isMissionFinished(mission))) return false
  return hasReceiptToShow(deriveReceiptFacts(last.items, last.turn), mission)
}

export function composerPlaceholder(
  { status, turns }: ThreadStreamSnapshot,
  mission: MissionSnapshot | null,
) {
  // One that was archived waits for the person too, but has asked them nothing.
  if (mission?.state === 'needs_you' && !isPaused(turns.at(-1))) return COPY.mission.needsAnswer
  if (mission?.state === 'running' && turns.length > 0) return COPY.mission.guidance
  if (isWorking(status)) return COPY.conversation.composerPlaceholderStreaming
  return turns.length === 0
    ? COPY.conversation.composerPlaceholderNew
    : COPY.conversation.composerPlaceholderExisting
}
