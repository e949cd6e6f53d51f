import type { TurnStatus } from '../../../shared/daemon/threads.ts'
import type { ApprovalsService } from '../../../shared/ipc/services.ts'
import type { TaskOutcome } from '../../../shared/tasks/tasks.ts'
import { missionRunForConversation, threadForConversation } from '../../db/index.ts'
import type { DaemonLink } from '../daemon/daemon-link.ts'
import { displayTurn } from '../events/display-turn.ts'
import type { ExecutionSources } from './execution-state.ts'

export interface OutcomeSources extends ExecutionSources {
  link: Pick<DaemonLink, 'request'>
  approvals: Pick<ApprovalsService, 'pending'>
}

const OUTCOMES: Record<TurnStatus, TaskOutcome> = {
  pending: 'working',
  running: 'working',
  completed: 'completed',
  failed: 'failed',
  interrupted: 'stopped',
}

/**
 * What has come of a task's latest turn, and why if it ended badly. The daemon's log and the open cards are asked, not
 * the status in memory, which knows nothing of earlier launches. Of a task that nobody can tell about, nothing is said.
 */
export async function taskOutcome(
  { db, link, threads, approvals }: OutcomeSources,
  conversationId: string,
): Promise<{ outcome?: TaskOutcome; reason?: string }> {
  const threadId = threadForConversation(db, conversationId)?.id
  if (!threadId) return {}
  // A log that cannot be read is made anew when the task's next turn starts.
  const latest = link.request('thread/turns/list', { threadId, limit: 1 }).catch(() => undefined)
  const [turn] = (await latest)?.turns ?? []
  const isAsking =
    threads.marksOf(threadId).awaitsHandBack ||
    (await approvals.pending()).some(card => card.threadId === threadId)
  // Also after a turn that ended well: it may have gone on without the action that is held.
  if (isAsking || missionRunForConversation(db, conversationId)?.state === 'needs_you')
    return { outcome: 'waiting_for_person' }
  if (!turn) return {}
  const { status, error } = displayTurn(turn)
  return { outcome: OUTCOMES[status], ...(error && { reason: error }) }
}
