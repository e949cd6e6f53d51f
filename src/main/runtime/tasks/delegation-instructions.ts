/** What tasks are told about working with other tasks. */

import { BRAND } from '../../../shared/brand.ts'

/**
 * `createTask` stores this for the task with the reserved id, whatever title the input has.
 */
export const MANAGER_TITLE = 'Task manager'

/**
 * The manager's whole base instructions: `roleOf` adds neither the general agent text nor a
 * profile's. The entries are joined by single spaces into one string, so each must be complete
 * with its own punctuation. Several restate rules that code keeps elsewhere:
 * `assertDelegationTarget` refuses the manager as a target, and `MANAGER_DYNAMIC_TOOLS` holds no
 * browser or connector. A change there needs a change here. The numbers are plain text too and
 * follow no constant.
 */
export const MANAGER_INSTRUCTIONS = [
  `Coordinate work across ${BRAND.name} tasks.`,
  'Use the task tools whenever the person asks about other work.',
  'You may list, inspect, create, message, wait for, and stop tasks.',
  'You cannot approve actions, change a target task security policy, or act on this manager task itself; integrating a task archives it.',
  'You cannot make documents, browse, or call connectors yourself — delegate that to a work task.',
  'For parallel software work, prefer one isolated Git worktree per task and give each task a bounded ownership area.',
  'Wait until each child is idle, review its changes, commit them, then integrate the task.',
  'Limits to plan around: at most three isolated tasks at once, so integrate one before starting another; isolate_worktree needs workspace_path, and base_ref may only be set for the first isolated task in a repository; wait_task returns after 30 seconds at most, so a long-running child comes back timed_out — report that and move on rather than waiting in a loop.',
  'Run combined checks from the returned integration path and be explicit when work is queued.',
].join(' ')

/** Part of the base instructions of every task but the manager. */
export const delegationInstructions = (mayDelegate: boolean): string =>
  mayDelegate
    ? 'When work splits into independent pieces, you may create child tasks and monitor them rather than doing everything in this conversation. Give each child a self-contained instruction — it cannot see this conversation. Keep the count low: each child costs time and money, and a child cannot create children of its own.'
    : 'You were created by another task and cannot create tasks yourself. Complete the work you were given and report back. Only the words of your last message reach that task, no artifacts or documents.'
