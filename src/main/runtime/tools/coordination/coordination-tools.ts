/*
 * Joins the coordination tools into one table by tool name; if two sources shared a name, the
 * later spread would win.
 */
import type { ToolHandlers } from '../tool-call.ts'
import type { Coordination } from './coordination.ts'
import { createTaskTool } from './create-task-tool.ts'
import { taskTools } from './task-tools.ts'
import { worktreeTools } from './worktree-tools.ts'

export const coordinationTools = (coordination: Coordination): ToolHandlers => ({
  create_task: createTaskTool(coordination),
  ...taskTools(coordination),
  ...worktreeTools(coordination),
})
