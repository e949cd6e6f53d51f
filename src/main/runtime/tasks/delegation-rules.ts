import { MANAGER_CONVERSATION_ID } from '../../../shared/identifiers.ts'
import { ancestorsOf, type DbHandle, getConversation } from '../../db/index.ts'

/** Tasks that the person starts may create tasks; the tasks they create may not. */
export const MAX_DELEGATION_DEPTH = 1

/** The depth of a new task. A parent that is gone counts as one that the person started. */
export const depthUnder = (db: DbHandle, parentId: string | null): number =>
  parentId === null ? 0 : (getConversation(db, parentId)?.delegationDepth ?? 0) + 1

/** Goes by the stored depth, so that the limit outlives a relaunch. */
export function mayDelegate(db: DbHandle, conversationId: string): boolean {
  const task = getConversation(db, conversationId)
  return task !== undefined && task.delegationDepth < MAX_DELEGATION_DEPTH
}

/**
 * Keeps a task off the chain that created it: a child must not stop its parent in the middle of a turn, and two
 * tasks must not wait for each other for ever.
 */
export function assertDelegationTarget(db: DbHandle, callerId: string, targetId: string): void {
  if (targetId === MANAGER_CONVERSATION_ID) throw new Error('The task manager cannot be acted on.')
  if (targetId === callerId) throw new Error('A task cannot act on itself.')
  if (ancestorsOf(db, callerId).includes(targetId))
    throw new Error('A task cannot act on the task that created it.')
}
