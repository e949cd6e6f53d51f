import type { Power } from '../../../platform/contract.ts'
import type { TaskEvents } from '../threads/task-events.ts'
import type { MissionLoop } from './mission-loop.ts'
import { turnEnding } from './turn-ending.ts'

/** Tells the loop of everything that moves a Mission's clock, its spending or its state. */
export function bindMissions(loop: MissionLoop, events: TaskEvents, power: Power): void {
  events.on('statusChanged', ({ threadId, status }) => loop.noteThreadRunning(threadId, status === 'running'))
  events.on('approvalWaiting', ({ threadId, waiting }) => loop.noteApprovalWaiting(threadId, waiting))
  events.on('heldEffectClosed', ({ threadId }) => loop.noteQuestionClosed(threadId))
  // A deleted task asks for nothing any more.
  events.on('threadRemoved', ({ threadId }) => loop.noteQuestionClosed(threadId))
  events.on('usageCharged', ({ threadId, microUsd }) => loop.noteUsage(threadId, microUsd))
  events.on('turnStarted', ({ threadId, turn }) => loop.noteTurnStarted(threadId, turn.id))
  events.on('checkpointReported', ({ threadId, item }) => loop.noteCheckpoint(threadId, item.turnId, item))
  events.on('turnEnded', ({ threadId, turn }) => loop.noteTurnEnded(threadId, turn.id, turnEnding(turn)))
  events.on('folderRefused', ({ threadId, reason }) => loop.noteFolderRefused(threadId, reason))
  events.on('queuedTurnRefused', ({ queued, reason }) => loop.noteQueuedTurnRefused(queued, reason))
  events.on('taskStopped', ({ conversationId, threadId, archivedWith }) => {
    if (archivedWith) loop.noteArchived(conversationId)
    else loop.noteStopped(conversationId)
    // A deleted child task never reports that it is idle, and would keep its Mission's clock going for good.
    loop.noteThreadRunning(threadId, false)
  })
  power.on('suspend', ({ at }) => loop.noteSystemSuspended(true, at))
  power.on('resume', ({ at }) => loop.noteSystemSuspended(false, at))
}
