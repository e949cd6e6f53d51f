import type { ExecutionConfig } from '../../shared/daemon/threads.ts'
import type { ToolDefinition } from '../contracts.ts'
import { dynamicToolDefinitions } from './dynamic/dynamic-definitions.ts'
import { CREATE_ARTIFACT_TOOL, LOCAL_TOOL_DEFINITIONS, REPORT_CHECKPOINT_TOOL } from './local-definitions.ts'

/** Without a folder, or without the confinement, a task only talks. */
export const hasWorkspaceTools = ({ workspaceRoot, sandbox }: ExecutionConfig): boolean =>
  workspaceRoot !== null && sandbox.enabled

/** The tools that the model is offered with every request of a thread. */
export function toolCatalogue(config: ExecutionConfig): ToolDefinition[] {
  return [
    ...(hasWorkspaceTools(config) ? LOCAL_TOOL_DEFINITIONS : [CREATE_ARTIFACT_TOOL]),
    ...(config.mission ? [REPORT_CHECKPOINT_TOOL] : []),
    ...dynamicToolDefinitions(config.dynamicTools),
  ]
}
