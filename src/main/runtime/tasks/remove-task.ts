import { errMessage } from '../../../shared/err-message.ts'
import { conversationThreadIds, type DbHandle, deleteConversation } from '../../db/index.ts'
import type { Approvals } from '../approvals/approvals.ts'
import type { DaemonLink } from '../daemon/daemon-link.ts'
import type { ModelAccess } from '../model/model-access.ts'
import { log } from '../threads/logging.ts'
import { assertWritable } from '../threads/refusals.ts'
import type { TaskEvents } from '../threads/task-events.ts'
import type { ThreadRegistry } from '../threads/thread-registry.ts'

/** Removes what some part of the application keeps for a task, and returns how many files that were. */
export type CleanUp = (task: { conversationId: string; threadIds: string[] }) => Promise<number>

export interface TaskRemoval {
  db: DbHandle
  link: DaemonLink
  threads: ThreadRegistry
  events: TaskEvents
  approvals: Approvals
  model: ModelAccess
  /** Run while the task is still whole. One that throws refuses the removal. */
  beforeRemoval: CleanUp[]
  /** Run once the task's rows are gone. One that throws is logged. */
  afterRemoval: CleanUp[]
}

/**
 * Deletes a task with all that belongs to it, and returns the number of files removed. The rows go first and the
 * daemon is not waited for: what the person deleted is gone from every list, whatever else fails.
 */
export async function removeTask(conversationId: string, options: TaskRemoval): Promise<number> {
  const { db, link, threads, events, approvals, model } = options
  assertWritable(db)
  const threadIds = conversationThreadIds(db, conversationId)
  const task = { conversationId, threadIds }
  let filesRemoved = threadIds.length
  for (const cleanUp of options.beforeRemoval) filesRemoved += await cleanUp(task)

  for (const threadId of threadIds) events.raise('taskStopped', { conversationId, threadId })
  deleteConversation(db, conversationId)
  for (const threadId of threadIds) {
    model.forgetThread(threadId)
    approvals.closeCards(threadId, 'This task was removed.')
    approvals.bridge.forgetThread(threadId)
    threads.remove(threadId)
    events.raise('threadRemoved', { threadId })
    await link.deleteThread(threadId).catch(logFailure)
  }
  for (const cleanUp of options.afterRemoval) filesRemoved += await cleanUp(task).catch(logFailure)
  return filesRemoved

  function logFailure(error: unknown): number {
    log.warn('task.cleanup_failed', { conversationId, message: errMessage(error) })
    return 0
  }
}
