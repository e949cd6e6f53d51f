import type { CommandExecutionItem, ItemStatus, ThreadItem } from './thread-items.ts'

/**
 * What became of a step. One that failed has run, and what it did until then stays, but for an edit, which is made whole
 * or not at all. One that was interrupted was cut short, or its answer was lost: it may have taken effect all the same.
 * One that was denied or is held has not run, and the person has taken back what is undone.
 */
export type StepOutcome = ItemStatus | 'denied' | 'held' | 'undone'

type Step = Extract<ThreadItem, { status: ItemStatus }>

/**
 * The one answer to what became of a step, of which an item's status, the decision about it and its undo each tell only
 * a part. Nothing for an item that is no step, such as a message.
 */
export function stepOutcome(item: Step): StepOutcome
export function stepOutcome(item: ThreadItem): StepOutcome | undefined
export function stepOutcome(item: ThreadItem): StepOutcome | undefined {
  // A checkpoint has a status too, but it is the mission's.
  if (!('status' in item) || item.type === 'missionCheckpoint') return undefined
  if (item.type === 'fileChange' && item.undoStatus === 'undone') return 'undone'
  // Until somebody has decided about it, an action counts as denied.
  const decision = item.status !== 'pending' && 'decision' in item && item.decision
  if (decision === 'denied' || decision === 'held') return decision
  return item.type === 'commandExecution' && foundNoMatch(item) ? 'completed' : item.status
}

/** `grep` ends with 1 when nothing matches, and `diff` when two files differ. What failed also prints an error. */
const foundNoMatch = ({ status, action, exitCode, stderrTail }: CommandExecutionItem): boolean =>
  status === 'failed' && (action === 'search' || action === 'read') && exitCode === 1 && !stderrTail

/** Whether a step may have had an effect. */
export const mayHaveRun = (item: ThreadItem): boolean =>
  ['completed', 'failed', 'interrupted'].includes(stepOutcome(item) ?? '')
