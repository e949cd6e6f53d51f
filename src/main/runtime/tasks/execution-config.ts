/*
 * Works out the configuration that a task's thread gets in the daemon, from the choices made for
 * the task and the host's state at that moment. Folders and policies are set in one function,
 * which leaves instructions and tools to a second that looks at the task's id and depth. New and
 * restored threads both come through here, so a change affects either kind.
 */
import type { ExecutionConfig } from '../../../shared/daemon/threads.ts'
import { MANAGER_CONVERSATION_ID } from '../../../shared/identifiers.ts'
import { routeForTier } from '../../../shared/model-routes.ts'
import { assistantProfile } from '../../../shared/tasks/assistant-profiles.ts'
import type { MissionLimits } from '../../../shared/tasks/missions.ts'
import type { AssistantProfileId } from '../../../shared/tasks/tasks.ts'
import type { ModelAlias } from '../../db/index.ts'
import type { HostState } from '../threads/host-state.ts'
import { delegationInstructions, MANAGER_INSTRUCTIONS } from './delegation-instructions.ts'
import { MAX_DELEGATION_DEPTH } from './delegation-rules.ts'
import { MANAGER_DYNAMIC_TOOLS, toolsForTask } from './tool-sets.ts'

/**
 * `ensureLocalEntities` also stores this as the local agent's instructions, so a change reaches
 * that record as well as the tasks' base instructions.
 */
export const AGENT_INSTRUCTIONS = 'Complete the requested work carefully and report unverified boundaries.'

const NO_RENDERED_PREVIEWS =
  'Document, presentation, and spreadsheet tools work on this Mac, but rendered PDF previews are unavailable (LibreOffice and Poppler are not installed). Generated files are validated structurally, not visually — never claim to have inspected the rendered output. If visual fidelity matters to the person, mention that installing LibreOffice and Poppler enables full previews.'

/** What was chosen for a task. */
export interface TaskChoices {
  id: string
  tier: ModelAlias
  workspaceRoot: string | null
  webEnabled: boolean
  assistantProfile: AssistantProfileId
  delegationDepth: number
  mission: MissionLimits | null
}

/**
 * What a task's thread may do. The daemon keeps it for the thread's life, whatever settings change later. Only whether
 * edits apply unasked is told anew (`wiring/daemon.ts`).
 */
export function executionConfigFor(task: TaskChoices, hostState: HostState): ExecutionConfig {
  const { paths } = hostState
  const { agent } = hostState.settings
  const { tier, workspaceRoot, webEnabled, mission } = task
  // A task's own folder is its one readable and writable root, and the sandbox then follows the
  // setting. With null, both lists are empty and `enabled` is false whatever the setting says.
  const roots = workspaceRoot === null ? [] : [workspaceRoot]
  // Blank instructions trim to an empty string, and spreading that adds no key. `mission` is left
  // out in the same way when it is null.
  const developerInstructions = agent.instructions.trim()
  return {
    version: 1,
    modelTier: tier,
    effort: routeForTier(tier).effort,
    workspaceRoot,
    ...roleOf(task, hostState),
    ...(developerInstructions && { developerInstructions }),
    sandbox: {
      enabled: workspaceRoot !== null && agent.sandbox,
      readableRoots: roots,
      writableRoots: roots,
      readDenylist: [paths.root],
      execDenylist: [],
      userDataDir: paths.root,
      journalDir: paths.changeJournal,
    },
    approvalPolicy: agent.approvalPolicy,
    fileEdits: agent.fileEdits,
    networkMode: agent.networkMode,
    webEnabled,
    ...(mission && { mission }),
  }
}

function roleOf(
  task: TaskChoices,
  { anyConnectorConnected, canRenderDocuments }: HostState,
): Pick<ExecutionConfig, 'baseInstructions' | 'dynamicTools'> {
  if (task.id === MANAGER_CONVERSATION_ID)
    return { baseInstructions: MANAGER_INSTRUCTIONS, dynamicTools: [...MANAGER_DYNAMIC_TOOLS] }
  // A task that the person started has depth 0, and 0 < 1 lets it delegate; its child has depth 1
  // and may not. The one flag picks both the text and the tools, so the model is not told of tools
  // it lacks.
  const mayDelegate = task.delegationDepth < MAX_DELEGATION_DEPTH
  // Entries may be undefined or false, and the filter drops them before the join, which would
  // otherwise write "false" into the text.
  const instructions = [
    AGENT_INSTRUCTIONS,
    assistantProfile(task.assistantProfile)?.instructions,
    delegationInstructions(mayDelegate),
    !canRenderDocuments && NO_RENDERED_PREVIEWS,
  ]
  return {
    baseInstructions: instructions.filter(Boolean).join(' '),
    dynamicTools: toolsForTask({ webEnabled: task.webEnabled, anyConnectorConnected, mayDelegate }),
  }
}
