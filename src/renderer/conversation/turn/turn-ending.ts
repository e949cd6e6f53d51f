import { stepOutcome } from '../../../shared/daemon/step-outcome.ts'
import type { ItemOf, ThreadItem } from '../../../shared/daemon/thread-items.ts'
import type { DisplayTurn, TurnEndCause } from '../../../shared/daemon/threads.ts'
import type { ErrorAction } from '../../../shared/daemon/turn-failure.ts'
import { HELD_EFFECT_TTL_MS } from '../../../shared/tasks/held-effects.ts'
import type { MissionSnapshot } from '../../../shared/tasks/missions.ts'
import { COPY } from '../../foundation/copy/index.ts'
import { isMissionFinished } from '../mission/mission-text.ts'
import { deriveReceiptFacts, fileCount, type ReceiptFacts } from '../mission/receipt.ts'
import type { TurnView } from './turn-view.ts'

/** The rows under a turn's answer. */
export interface TurnEnding {
  checkpoints: { checkpoint: ItemOf<'missionCheckpoint'>; summary?: string; question?: string }[]
  receipt?: ReceiptFacts
  /**
   * Whether the answer that grows will get a receipt, and with it a suggestion. Their room is kept free, or the answer
   * would move up for them.
   */
  expectsReceipt: boolean
  followUps: string[]
  /** Why the turn stopped early, unless a checkpoint row says so. */
  endedNote?: string
  paused: boolean
  error?: { message: string; action: ErrorAction }
}

export interface TurnFacts {
  items: readonly ThreadItem[]
  turn?: DisplayTurn
  /** Whether a question of this turn waits for the person: a live one holds the agent, a held one was put off. */
  openQuestion?: 'live' | 'held'
  isLastTurn?: boolean
  mission?: MissionSnapshot | null
  conversationId?: string
}

const ENDED_NOTES: Record<TurnEndCause, string> = {
  approval_held: COPY.approvals.turnHeld,
  approval_declined: COPY.approvals.turnDeclined,
  safety_limit: COPY.mission.segmentBoundary,
}

const FOLLOW_UPS = [
  ['artifactCreated', 'Make this shorter'],
  ['fileChange', 'Explain what changed'],
  ['webResearch', 'Check these sources again'],
] as const

/** Only the newest turn closes the task; an older one keeps no more than its note or its error. */
export function deriveTurnEnding(view: TurnView, facts: TurnFacts, now = Date.now()): TurnEnding {
  const { items, turn, openQuestion, isLastTurn = false } = facts
  const receipt = isLastTurn && !view.isRunning ? receiptOf(facts) : undefined
  const staysOpen = isLastTurn && !receipt
  const checkpoints = staysOpen ? view.checkpoints : []
  // A quit stops the turn, but its question stays, and the answer takes the task up again.
  const endCause = isPaused(turn) && openQuestion ? 'approval_held' : turn?.endCause
  const isClosed = endCause === 'approval_held' && !openQuestion
  const isSilent = turn?.status === 'completed' && !view.answer && view.checkpoints.length === 0
  // An answer is followed by another turn, which takes a moment to begin.
  const isExpired = isClosed && isLastTurn && now - (turn?.completedAt ?? now) > HELD_EFFECT_TTL_MS
  const closedNote = isExpired ? COPY.approvals.turnExpired : undefined
  const endedNote = endCause && !isClosed ? ENDED_NOTES[endCause] : closedNote
  const note = isSilent ? COPY.conversation.noAnswer : endedNote

  return {
    checkpoints: checkpoints.map(checkpoint => ({
      checkpoint,
      ...(checkpoint === checkpoints.at(-1) &&
        (note ? { summary: note } : { question: checkpoint.question ?? undefined })),
    })),
    receipt,
    expectsReceipt:
      isLastTurn && view.isRunning && view.answer !== undefined && fileCount(deriveReceiptFacts(items)) > 0,
    followUps: isLastTurn && view.answer && !view.isRunning && !view.endedEarly ? followUpsFor(items) : [],
    endedNote: checkpoints.length > 0 ? undefined : note,
    paused: isLastTurn && isPaused(turn) && !openQuestion,
    error:
      turn?.status === 'failed' && turn.error
        ? { message: turn.error, action: turn.errorAction ?? 'retry' }
        : undefined,
  }
}

/** Whether it was stopped, and waits for no more than "Continue". */
export const isPaused = (turn: DisplayTurn | undefined): boolean =>
  turn?.status === 'interrupted' && !turn.endCause

function receiptOf({ items, turn, mission, conversationId }: TurnFacts): ReceiptFacts | undefined {
  const facts = deriveReceiptFacts(items, turn)
  const delivered = turn?.status === 'completed' && fileCount(facts) > 0
  return conversationId && (delivered || isMissionFinished(mission)) ? facts : undefined
}

const followUpsFor = (items: readonly ThreadItem[]): string[] =>
  FOLLOW_UPS.filter(([type]) => items.some(item => item.type === type && stepOutcome(item) === 'completed'))
    .map(([, suggestion]) => suggestion)
    .slice(0, 2)
