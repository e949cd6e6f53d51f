/*
 * Builds the summary of one task from its stored record, the database's overview of its thread and
 * messages, and the live status that the thread registry holds in memory. A lookup beside it turns
 * a missing task into an error, for callers that cannot go on without the record.
 */
import { MANAGER_CONVERSATION_ID } from '../../../shared/identifiers.ts'
import { routeForTier } from '../../../shared/model-routes.ts'
import { messageText } from '../../../shared/tasks/message-parts.ts'
import type { MissionSnapshot } from '../../../shared/tasks/missions.ts'
import type { ConversationSummary } from '../../../shared/tasks/tasks.ts'
import {
  type ConversationRecord,
  conversationOverview,
  type DbHandle,
  getConversation,
} from '../../db/index.ts'
import type { ThreadRegistry } from '../threads/thread-registry.ts'

export const UNTITLED = 'Untitled task'

export interface SummarySources {
  db: DbHandle
  threads: ThreadRegistry
  /** Where a task without a workspace of its own works. */
  defaultWorkspace: string
  missionOf: (conversationId: string) => MissionSnapshot | null
}

export function requireConversation(db: DbHandle, conversationId: string): ConversationRecord {
  const task = getConversation(db, conversationId)
  if (!task) throw new Error('That task no longer exists.')
  return task
}

export function toConversationSummary(
  task: ConversationRecord,
  { db, threads, defaultWorkspace, missionOf }: SummarySources,
): ConversationSummary {
  // A task may have no thread. It then counts as idle, and its thread id and workspace path are
  // null. The path is also null for a thread that works in the default workspace.
  const { thread, newestParts, queuedTurns } = conversationOverview(db, task.id)
  // The task's own choice wins over its thread's. Effort below falls back in the same order and
  // then to the route of this tier, so a task with neither alias nor effort gets the effort of
  // 'auto'.
  const modelTier = task.modelAlias ?? thread?.modelAlias ?? 'auto'
  return {
    id: task.id,
    projectId: task.projectId,
    title: task.title ?? UNTITLED,
    preview: messageText(newestParts),
    lastActivityAt: task.updatedAt,
    lastTurnEndedAt: task.lastTurnCompletedAt,
    createdAt: task.createdAt,
    archived: task.archivedAt !== null,
    unread: false,
    threadId: thread?.id ?? null,
    status: thread ? threads.statusOf(thread.id) : 'idle',
    modelTier,
    effort: task.effort ?? thread?.effort ?? routeForTier(modelTier).effort,
    workspacePath: thread && thread.cwd !== defaultWorkspace ? thread.cwd : null,
    webEnabled: task.webEnabled,
    profile: task.id === MANAGER_CONVERSATION_ID ? 'manager' : 'standard',
    assistantProfile: task.assistantProfile,
    queuedMessages: queuedTurns,
    ...threads.marksOf(thread?.id ?? ''),
    parentConversationId: task.parentConversationId,
    mission: missionOf(task.id),
  }
}
