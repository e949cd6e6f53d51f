/*
 * Builds a thread's starting state from an untyped request. The configuration is read first,
 * because the thread's tier and effort are copied from it, and then both go to newThreadState.
 */
import type { ExecutionThread } from '../../shared/daemon/threads.ts'
import { now } from '../../shared/identifiers.ts'
import { EMPTY_USAGE } from '../../shared/usage.ts'
import type { ThreadState } from '../contracts.ts'
import { recordOf, stringOf } from '../lenient-json.ts'
import { readExecutionConfig } from './execution-config.ts'
import { newThreadState } from './thread-state.ts'

/** An idle, empty thread as a request describes it. */
export function newThread(params: unknown, id: string, journalDir: string): ThreadState {
  const { conversationId, cwd, attended, executionConfig } = recordOf(params)
  const config = readExecutionConfig(executionConfig, stringOf(cwd), journalDir)
  const time = now()
  // Both times share one clock reading, so they start equal. Only an explicit false makes a thread
  // unattended; a missing member counts as attended.
  const thread: ExecutionThread = {
    id,
    conversationId: stringOf(conversationId),
    cwd: stringOf(cwd),
    tier: config.modelTier,
    effort: config.effort,
    attended: attended !== false,
    status: 'idle',
    createdAt: time,
    updatedAt: time,
    usage: EMPTY_USAGE,
  }
  return newThreadState(thread, config)
}
