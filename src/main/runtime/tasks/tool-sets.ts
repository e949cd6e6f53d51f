import { DYNAMIC_TOOLS, type DynamicToolName } from '../../../shared/daemon/tool-names.ts'

const WEB_REACHING_TOOLS: readonly DynamicToolName[] = ['browser', 'request_browser_takeover', 'connector']

/** They act on other tasks. */
export const DELEGATION_TOOLS: readonly DynamicToolName[] = [
  'list_tasks',
  'read_task',
  'create_task',
  'message_task',
  'wait_task',
  'review_task_changes',
  'commit_task_changes',
  'integrate_task',
  'stop_task',
]

/** The manager task only coordinates. */
export const MANAGER_DYNAMIC_TOOLS: readonly DynamicToolName[] = [...DELEGATION_TOOLS, 'memory_commit']

export interface TaskAbilities {
  webEnabled: boolean
  anyConnectorConnected: boolean
  mayDelegate: boolean
}

/** The tools of every task but the manager. They are chosen when its thread starts and never change. */
export const toolsForTask = (task: TaskAbilities): DynamicToolName[] =>
  DYNAMIC_TOOLS.filter(
    tool =>
      (task.webEnabled || !WEB_REACHING_TOOLS.includes(tool)) &&
      (task.anyConnectorConnected || tool !== 'connector') &&
      (task.mayDelegate || !DELEGATION_TOOLS.includes(tool)),
  )
