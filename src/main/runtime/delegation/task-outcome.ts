import type { TurnStatus } from '../../../shared/daemon/threads.ts'
import type { TaskOutcome } from '../../../shared/tasks/tasks.ts'
import { missionRunForConversation, threadForConversation } from '../../db/index.ts'
import type { Approvals } from '../approvals/approvals.ts'
import type { DaemonLink } from '../daemon/daemon-link.ts'
import { displayTurn } from '../threads/display-turn.ts'
import { type ExecutionSources, taskExecutionState } from '../threads/execution-state.ts'

export interface OutcomeSources extends ExecutionSources {
  link: Pick<DaemonLink, 'request'>
  approvals: Pick<Approvals, 'hasOpenCards'>
}

const OUTCOMES: Record<TurnStatus, TaskOutcome> = {
  pending: 'working',
  running: 'working',
  completed: 'completed',
  failed: 'failed',
  interrupted: 'stopped',
}

/**
 * Whether the task needs the person: for an answer, for a sign-in in its browser, because its Mission is stuck, or
 * because messages wait there since they stopped it.
 */
export function needsPerson(
  { db, threads, approvals }: Omit<OutcomeSources, 'link'>,
  { conversationId, threadId }: { conversationId: string; threadId: string },
): boolean {
  const { idle, queued } = taskExecutionState({ db, threads }, conversationId)
  return (
    threads.marksOf(threadId).awaitsHandBack ||
    approvals.hasOpenCards(threadId) ||
    missionRunForConversation(db, conversationId)?.state === 'needs_you' ||
    (idle && queued > 0)
  )
}

/**
 * What has come of a task's latest turn, and why if it ended badly. The daemon's log and the open cards are asked, not
 * the status in memory, which knows nothing of earlier launches. Of a task that nobody can tell about, nothing is said.
 */
export async function taskOutcome(
  sources: OutcomeSources,
  conversationId: string,
): Promise<{ outcome?: TaskOutcome; reason?: string }> {
  const threadId = threadForConversation(sources.db, conversationId)?.id
  if (!threadId) return {}
  // A log that cannot be read is made anew when the task's next turn starts.
  const latest = sources.link.request('thread/turns/list', { threadId, limit: 1 }).catch(() => undefined)
  const [turn] = (await latest)?.turns ?? []
  // Also after a turn that ended well: it may have gone on without the action that is held.
  if (needsPerson(sources, { conversationId, threadId })) return { outcome: 'waiting_for_person' }
  if (!turn) return {}
  const { status, error } = displayTurn(turn)
  return { outcome: OUTCOMES[status], ...(error && { reason: error }) }
}
