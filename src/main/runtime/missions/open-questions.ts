import {
  type DbHandle,
  descendantsOf,
  listHeldPendingEffects,
  threadForConversation,
  threadIdsOfTree,
} from '../../db/index.ts'

export interface Questions {
  /** Whether the thread has asked for something that the person has not answered yet. */
  hasOpenCards: (threadId: string) => boolean
  /** Whether the agent has handed the thread's browser to the person, as for a sign-in. */
  awaitsHandBack: (threadId: string) => boolean
}

/** Whether an action of the task, or of one below it, is held until the person answers. */
export const hasHeldEffect = (db: DbHandle, conversationId: string): boolean =>
  threadIdsOfTree(db, conversationId).some(threadId => listHeldPendingEffects(db, { threadId }).length > 0)

/** Whether a task below this one waits for the person. One at rest waits for nothing. */
export const hasAskingSpecialist = (
  db: DbHandle,
  conversationId: string,
  { hasOpenCards, awaitsHandBack }: Questions,
): boolean =>
  descendantsOf(db, conversationId).some(id => {
    const thread = threadForConversation(db, id)
    return thread?.restsWith === null && (hasOpenCards(thread.id) || awaitsHandBack(thread.id))
  })
