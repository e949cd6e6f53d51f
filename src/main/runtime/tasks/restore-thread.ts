import { type DbHandle, missionRunForConversation, type ThreadRecord } from '../../db/index.ts'
import type { DaemonLink } from '../daemon/daemon-link.ts'
import type { HostState } from '../threads/host-state.ts'
import { log } from '../threads/logging.ts'
import { messagesAsItems, syntheticTurns } from '../threads/stored-messages.ts'
import { requireConversation } from './conversation-summary.ts'
import { executionConfigFor, type TaskChoices } from './execution-config.ts'
import { missionLimits } from './mission-limits.ts'

export interface ThreadRestoration {
  db: DbHandle
  link: DaemonLink
  hostState: () => Promise<HostState>
}

/**
 * Has the daemon put back what was said in a thread whose log was cut short. Where it could read nothing of the log, it
 * makes the thread anew: the tools' work is lost then, and the task gets today's settings, like a new one.
 */
export async function restoreThread(
  conversationId: string,
  thread: ThreadRecord,
  options: ThreadRestoration,
): Promise<void> {
  const { db, link } = options
  const { id: threadId, cwd, attended } = thread
  const hostState = await options.hostState()
  const task: TaskChoices = {
    ...requireConversation(db, conversationId),
    tier: thread.modelAlias ?? 'auto',
    workspaceRoot: cwd === hostState.paths.workspace ? null : cwd,
    mission: missionLimits(missionRunForConversation(db, conversationId)),
  }
  const executionConfig = executionConfigFor(task, hostState)
  const items = messagesAsItems(db, conversationId)
  const turns = syntheticTurns(items, threadId)
  await link.client.request('thread/restore', {
    threadId,
    conversationId,
    cwd,
    attended,
    executionConfig,
    turns,
    items,
  })
  log.warn('thread.restored', { threadId, messages: items.length })
}
