import type { ThreadStatus } from '../../../shared/daemon/threads.ts'
import { countQueuedTurns, type DbHandle, threadForConversation } from '../../db/index.ts'
import { conflict } from './refusals.ts'
import type { ThreadRegistry } from './thread-registry.ts'

export interface ExecutionSources {
  db: DbHandle
  threads: ThreadRegistry
}

export interface TaskExecutionState {
  /** No turn runs and no message waits. Those in a task at rest do not count, but those behind a failed turn do. */
  idle: boolean
  status: ThreadStatus
  queued: number
}

export function taskExecutionState(
  { db, threads }: ExecutionSources,
  conversationId: string,
): TaskExecutionState {
  const thread = threadForConversation(db, conversationId)
  if (!thread) throw new Error('That task no longer exists.')
  const queued = countQueuedTurns(db, thread.id)
  const goesOn = threads.isBusy(thread.id) || (queued > 0 && thread.restsWith === null)
  return { idle: !goesOn, status: threads.statusOf(thread.id), queued }
}

/** True of this moment only: a turn may start right after. `remedy` is worded for whoever will read the refusal. */
export function assertTaskIdle(sources: ExecutionSources, conversationId: string, remedy: string): void {
  const { idle, status, queued } = taskExecutionState(sources, conversationId)
  if (idle) return
  throw conflict(`That task is ${status}${queued > 0 ? ` with ${queued} queued message(s)` : ''}. ${remedy}`)
}
