/*
 * Decides which tools a task is offered. An ordinary task starts from one full list, from which
 * `toolsForTask` strikes out what its abilities do not allow; the manager has a fixed list of its
 * own.
 */
import type { DynamicToolName } from '../../../shared/daemon/tool-names.ts'

/** For work outside the conversation. */
export const CAPABILITY_TOOLS: readonly DynamicToolName[] = [
  'create_document',
  'create_presentation',
  'create_spreadsheet',
  'browser',
  'connector',
]

/**
 * `connector` has to pass two conditions: without the web it is left out even when a service is
 * connected.
 */
const WEB_REACHING_TOOLS: readonly DynamicToolName[] = ['browser', 'request_browser_takeover', 'connector']

/**
 * The manager's list repeats these names instead of spreading them, so a tool added here does not
 * reach the manager by itself.
 */
const DELEGATION_TOOLS: readonly DynamicToolName[] = [
  'list_tasks',
  'read_task',
  'create_task',
  'message_task',
  'wait_task',
  'stop_task',
  'review_task_changes',
  'commit_task_changes',
  'integrate_task',
]

/**
 * The filter keeps this order. With all three abilities off, the three `create_` tools and
 * `memory_commit` remain.
 */
const WORK_DYNAMIC_TOOLS: readonly DynamicToolName[] = [
  'create_document',
  'create_presentation',
  'create_spreadsheet',
  'browser',
  'request_browser_takeover',
  'connector',
  'memory_commit',
  ...DELEGATION_TOOLS,
]

/** The manager task only coordinates. */
export const MANAGER_DYNAMIC_TOOLS: readonly DynamicToolName[] = [
  'list_tasks',
  'read_task',
  'create_task',
  'message_task',
  'wait_task',
  'review_task_changes',
  'commit_task_changes',
  'integrate_task',
  'stop_task',
  'memory_commit',
]

export interface TaskAbilities {
  webEnabled: boolean
  anyConnectorConnected: boolean
  mayDelegate: boolean
}

/** The tools of every task but the manager. They are chosen when its thread starts and never change. */
export const toolsForTask = (task: TaskAbilities): DynamicToolName[] =>
  WORK_DYNAMIC_TOOLS.filter(
    tool =>
      (task.webEnabled || !WEB_REACHING_TOOLS.includes(tool)) &&
      (task.anyConnectorConnected || tool !== 'connector') &&
      (task.mayDelegate || !DELEGATION_TOOLS.includes(tool)),
  )
