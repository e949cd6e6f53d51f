/*
 * Creates a task in two places that share no transaction: first a thread in the daemon, then the
 * rows in the database with an entry in the thread registry. The choices are settled and checked
 * before the daemon is asked for a thread, so a refused folder or profile leaves nothing to undo.
 * Once the thread exists, a failure takes back the rows, the entry and the thread, and the caller
 * gets the first error.
 */
import { LOCAL_AGENT_ID, LOCAL_USER_ID, MANAGER_CONVERSATION_ID } from '../../../shared/identifiers.ts'
import { TIER_ROUTES } from '../../../shared/model-routes.ts'
import type { IpcSettings } from '../../../shared/settings/settings.ts'
import {
  type DbHandle,
  deleteConversation,
  startConversation,
  threadForConversation,
} from '../../db/index.ts'
import type { NewConversation } from '../../ipc/services.ts'
import type { Approvals } from '../approvals/approvals.ts'
import type { DaemonLink } from '../daemon/daemon-link.ts'
import type { HostState } from '../threads/host-state.ts'
import { attempt } from '../threads/logging.ts'
import { assertWritable } from '../threads/refusals.ts'
import type { ThreadRegistry } from '../threads/thread-registry.ts'
import { UNTITLED } from './conversation-summary.ts'
import { MANAGER_TITLE } from './delegation-instructions.ts'
import { depthUnder } from './delegation-rules.ts'
import { executionConfigFor, type TaskChoices } from './execution-config.ts'
import { beginMission, missionLimits } from './mission-limits.ts'
import { assertUsable } from './workspace-folder.ts'

export interface TaskCreation {
  db: DbHandle
  link: DaemonLink
  threads: ThreadRegistry
  approvals: Approvals
  declareTools: (threadId: string, tools: readonly string[]) => void
  hostState: () => Promise<HostState>
}

/** Starts a task's thread in the daemon and stores the task. When it fails, nothing is left of either. */
export async function createTask(input: NewConversation, options: TaskCreation): Promise<void> {
  const { db, link, threads, approvals, declareTools } = options
  assertWritable(db)
  await link.ready()
  const hostState = await options.hostState()
  const { settings, paths } = hostState
  const task = await choicesFor(input, db, settings)
  const executionConfig = executionConfigFor(task, hostState)
  // The config still carries a null root for a task without a folder, so the default workspace is
  // where it starts but is not among its roots.
  const cwd = task.workspaceRoot ?? paths.workspace
  // With no parent thread to be found, the setting alone decides `attended`. With one, both must
  // agree: an unattended parent makes the child unattended even where the setting is on.
  const parent = input.parentConversationId
    ? threadForConversation(db, input.parentConversationId)
    : undefined
  // Otherwise a run that nobody watches could have its edits approved automatically, by handing them to a child.
  const attended = settings.agent.attendedByDefault && (parent?.attended ?? true)
  const { thread } = await link.request('thread/start', {
    conversationId: task.id,
    cwd,
    attended,
    executionConfig,
  })
  const threadId = thread.id

  try {
    startConversation(db, {
      id: task.id,
      title: task.id === MANAGER_CONVERSATION_ID ? MANAGER_TITLE : input.title || UNTITLED,
      projectId: input.projectId,
      parentConversationId: input.parentConversationId,
      delegationDepth: task.delegationDepth,
      modelAlias: task.tier,
      effort: TIER_ROUTES[task.tier].effort,
      webEnabled: task.webEnabled,
      assistantProfile: task.assistantProfile,
      spendCapMicroUsd: task.mission?.spendCapMicroUsd,
      createdByEntityId: LOCAL_USER_ID,
      userEntityId: LOCAL_USER_ID,
      agentEntityId: LOCAL_AGENT_ID,
      threadId,
      cwd,
      attended,
    })
    // This entry also tells the handler below that the rows are ours, as it is added only after
    // `startConversation` has returned. If that call throws over a taken id, the registry does not
    // know the new thread, and the other task's rows stay.
    threads.add(threadId, task.id)
    approvals.syncApprovalContext(threadId)
    if (task.mission) beginMission(db, task.id, task.mission)
    declareTools(threadId, executionConfig.dynamicTools)
  } catch (error) {
    // Only rows of our own making: an id that was taken belongs to another task.
    if (threads.conversationForThread(threadId))
      attempt('task.discard_failed', () => deleteConversation(db, task.id))
    // Must follow the check above, which reads this very entry.
    threads.remove(threadId)
    // The first failure is the one to tell.
    await link.deleteThread(threadId).catch(() => {})
    throw error
  }
}

async function choicesFor(input: NewConversation, db: DbHandle, settings: IpcSettings): Promise<TaskChoices> {
  const isManager = input.id === MANAGER_CONVERSATION_ID
  // Goes one way only: the reserved id with another profile is accepted and still makes the
  // manager, because the code here decides by id.
  if (input.profile === 'manager' && !isManager)
    throw new Error('The manager task uses a reserved local identifier.')
  // The manager gets no folder even if the input names one. With `||` an empty path counts as none
  // too, where `??` would pass it on to the folder check.
  const workspaceRoot = isManager ? null : input.cwd || null
  if (workspaceRoot !== null) await assertUsable(workspaceRoot)
  return {
    id: input.id,
    tier: input.tier ?? settings.model.tier,
    workspaceRoot,
    webEnabled: input.webEnabled ?? settings.agent.webEnabledByDefault,
    assistantProfile: isManager ? 'general' : (input.assistantProfile ?? 'general'),
    delegationDepth: depthUnder(db, input.parentConversationId),
    mission: missionLimits(input.mission),
  }
}
