import type { PresentedApproval } from '../../../shared/tasks/approvals.ts'
import type { DbHandle } from '../../db/index.ts'
import type { AgentLog } from '../agent-log.ts'

/** Puts cards in front of the person. A card that becomes held is dismissed, and presented again under the same id. */
export interface ApprovalPresenter {
  present(card: PresentedApproval): void
  presentMany(cards: PresentedApproval[]): void
  dismiss(requestId: string): void
}

export interface ApprovalOptions {
  /** Keeps the cards that wait for a later answer, and the log of every decision. */
  db: DbHandle
  presenter: ApprovalPresenter
  /** Hears how the person answered a held card: the task has to be brought back to it. */
  resume: (card: PresentedApproval, outcome: 'approved' | 'declined') => void
  /** Hears that the agent has come back to the action of a held card that was approved. */
  onResumed?: (threadId: string, requestId: string) => void
  /** Hears of every held card that was answered, or that can no longer be. */
  onHeldClosed?: (card: PresentedApproval) => void
  /** Whether the thread's turn is being stopped. The daemon may have asked just before it heard of that. */
  isStopping?: (threadId: string) => boolean
  log: AgentLog
}
