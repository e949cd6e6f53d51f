import { type DbHandle, missionRunForConversation, type ThreadRecord } from '../../db/index.ts'
import type { DaemonLink } from '../daemon/daemon-link.ts'
import { messagesAsItems, syntheticTurns } from '../events/stored-messages.ts'
import { log } from '../logging.ts'
import { missionLimits } from '../missions/mission-limits.ts'
import { requireConversation } from './conversation-summary.ts'
import { executionConfigFor, type TaskChoices } from './execution-config.ts'
import type { HostState } from './host-state.ts'

export interface ThreadRestoration {
  db: DbHandle
  link: DaemonLink
  hostState: () => Promise<HostState>
}

/**
 * Has the daemon make a thread anew whose log it could not read. What was said comes from the stored messages. The
 * tools' work is lost, and so are the settings that the task began with: it gets today's, like a new task.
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
