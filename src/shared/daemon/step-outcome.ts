import type { ItemStatus, ThreadItem } from './thread-items.ts'

/** What became of a step, as the person and the model have to know it. */
export type StepOutcome =
  /** Nothing has run yet: somebody still decides about it. */
  | 'waiting'
  | 'running'
  | 'done'
  /** It ran and failed. What it did until then stays, but for an edit, which is made whole or not at all. */
  | 'failed'
  /** It was cut short, or its answer was lost: it may have taken effect all the same. */
  | 'unknown'
  /** Refused by the person or by a rule. */
  | 'notRun'
  /** Put off: it has not run, and the person can still allow it. */
  | 'held'
  /** An edit that the person has taken back. */
  | 'undone'

const BY_STATUS: Record<ItemStatus, StepOutcome> = {
  pending: 'waiting',
  running: 'running',
  completed: 'done',
  failed: 'failed',
  interrupted: 'unknown',
}

/**
 * The one answer to what became of a step; nothing for an item that is none, such as a message. An item's status, the
 * decision about it and its undo each tell only a part of that.
 */
export function stepOutcome(item: ThreadItem): StepOutcome | undefined {
  // A checkpoint has a status too, but it is the mission's.
  if (!('status' in item) || item.type === 'missionCheckpoint') return undefined
  if (item.type === 'fileChange' && item.undoStatus === 'undone') return 'undone'
  const outcome = BY_STATUS[item.status]
  // Until it is decided about, an action counts as denied.
  if (outcome === 'waiting' || !('decision' in item)) return outcome
  if (item.decision === 'held') return 'held'
  return item.decision === 'denied' ? 'notRun' : outcome
}

/** Whether a step may have had an effect, so that doing it again could double that. */
export function mayHaveRun(item: ThreadItem): boolean {
  const outcome = stepOutcome(item)
  return outcome === 'done' || outcome === 'failed' || outcome === 'unknown'
}
