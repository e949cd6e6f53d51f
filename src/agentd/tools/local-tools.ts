/*
 * Sends each tool call of the model to the executor that handles it. The executors are built once
 * from the shared services, and the returned function picks one per call. Enabled dynamic tools go
 * first, then the input is validated, then come the tools that need no folder, and last those that
 * do. Moving a step changes which refusal the model reads.
 */
import { isDynamicTool } from '../../shared/daemon/tool-names.ts'
import type { Authorize, HostLink, ThreadStore, ToolCall, ToolResult, ToolUse } from '../contracts.ts'
import type { ChangeJournal } from '../editing/change-journal.ts'
import { patchTool } from '../editing/patch-tool.ts'
import { hasWorkspaceTools } from './catalogue.ts'
import { artifactTool } from './create-artifact.ts'
import { dynamicTools } from './dynamic/dynamic-tools.ts'
import { checkpointTool } from './mission-checkpoint.ts'
import { readTools } from './read/read-tools.ts'
import type { RunCommand } from './shell/command-runner.ts'
import { shellTool } from './shell/shell-tool.ts'
import { toolFailureAsResult } from './tool-failure.ts'
import { validateLocalToolCall } from './validate-call.ts'

export interface LocalToolServices {
  store: ThreadStore
  host: Pick<HostLink, 'request'>
  authorize: Authorize
  journal: ChangeJournal
  run: RunCommand
}

/** One tool call as the model made it, in the turn that it belongs to. */
export interface ToolUseInTurn extends Omit<ToolCall<never>, 'callId' | 'input'> {
  /**
   * Replaces `callId` and `input` of a `ToolCall`, since the input is still as the model wrote it
   * and has not been validated.
   */
  use: ToolUse
}

/**
 * Runs whatever tool the model called. A failure is a result that the model reads; only the turn's cancellation is
 * thrown.
 */
export type ExecuteLocalTool = (call: ToolUseInTurn) => Promise<ToolResult>

export function localTools(services: LocalToolServices): ExecuteLocalTool {
  const { store } = services
  const executeDynamicTool = dynamicTools(services)
  const executeArtifactTool = artifactTool(services)
  const executeCheckpointTool = checkpointTool(store)
  const executeReadTool = readTools(services)
  const executePatchTool = patchTool(services)
  // Has to follow the patch tool, which it is given as one of its services.
  const executeShellTool = shellTool({ ...services, executePatchTool })

  return async function executeLocalTool({ use: { id: callId, name, input }, ...context }) {
    const { config } = context.state
    const call = <Input>(input: Input) => ({ ...context, callId, input })
    // Both conditions are needed. With `browser` not enabled, the call falls through to the
    // validation, which answers that the tool is unknown.
    if (isDynamicTool(name) && config.dynamicTools.includes(name)) {
      return executeDynamicTool(call({ name, input }))
    }

    const valid = validateLocalToolCall(name, input)
    if (!valid.ok) return { success: false, text: valid.message }

    // Gets the raw input for its own use, while the executors inside get the validated one.
    return toolFailureAsResult(store, call(input), () => {
      if (valid.name === 'create_artifact') return executeArtifactTool(call(valid.input))
      if (valid.name === 'report_checkpoint') return executeCheckpointTool(call(valid.input))
      // Stands after the artifact and checkpoint tools so that both still work in a chat-only
      // task.
      if (!hasWorkspaceTools(config)) {
        const text = 'This is a chat-only task. Start a new task with a workspace to use local tools.'
        return { success: false, text }
      }
      switch (valid.name) {
        case 'apply_patch':
          return executePatchTool(call(valid.input))
        case 'shell_command':
          return executeShellTool(call(valid.input))
        default:
          // Passes name and input together, because one executor serves all reading tools and
          // chooses by the name.
          return executeReadTool(call(valid))
      }
    })
  }
}
