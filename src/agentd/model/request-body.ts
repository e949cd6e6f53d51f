import type {
  BetaTextBlockParam,
  MessageCreateParamsStreaming,
} from '@anthropic-ai/sdk/resources/beta/messages'
import { BETAS, type EffortLevel, MIN_TASK_BUDGET, type ModelRoute } from '../../shared/model-routes.ts'
import type { ProviderMessage, ToolDefinition } from '../contracts.ts'
import {
  assertNoVolatileText,
  type ServerTool,
  serializeServerTools,
  serializeTools,
} from './cache-discipline.ts'
import { repairHistory } from './history-repair.ts'

const REQUEST_BETAS = [BETAS.compaction, BETAS.contextManagement, BETAS.taskBudgets]

/** The provider's request, except that the main process still completes the task budget and the files in messages. */
type ProviderRequest = Omit<MessageCreateParamsStreaming, 'messages' | 'output_config' | 'tools'> & {
  messages: ProviderMessage[]
  output_config: ReturnType<typeof buildOutputConfig>
  tools?: (ToolDefinition | ServerTool)[]
}

export interface MessagesBodyInput {
  model: string
  maxTokens: number
  effort: EffortLevel
  display: ModelRoute['display']
  tools: readonly ToolDefinition[]
  serverTools?: readonly ServerTool[]
  systemBase: string
  /** From `buildDeveloperInstructions`, which has checked the parts that can be checked. */
  systemDeveloper?: string
  messages: readonly ProviderMessage[]
  taskBudget?: number
}

/** The whole request of one agent step; its front is the same at every step of a thread. */
export function buildMessagesBody(input: MessagesBodyInput) {
  assertNoVolatileText(input.systemBase, 'the base system prompt')
  return {
    model: input.model,
    max_tokens: input.maxTokens,
    betas: [...REQUEST_BETAS],
    thinking: { type: 'adaptive', display: input.display },
    output_config: buildOutputConfig(input.effort, input.taskBudget),
    context_management: { edits: [{ type: 'compact_20260112' }, { type: 'clear_tool_uses_20250919' }] },
    system: systemBlocks(input.systemBase, input.systemDeveloper),
    tools: [...serializeTools(input.tools), ...serializeServerTools(input.serverTools ?? [])],
    messages: repairHistory(input.messages),
    stream: true,
  } satisfies ProviderRequest
}

export interface WorkerBodyInput {
  model: string
  maxTokens: number
  effort: EffortLevel
  system: string
  messages: readonly ProviderMessage[]
}

/** A request without tools or thinking, for a small judgement beside the agent's work. */
export function buildWorkerBody({ model, maxTokens, effort, system, messages }: WorkerBodyInput) {
  assertNoVolatileText(system, 'the worker system prompt')
  return {
    model,
    max_tokens: maxTokens,
    output_config: { effort },
    system: systemBlocks(system),
    messages: messages.map(({ role, content }) => ({ role, content })),
    stream: true,
  } satisfies ProviderRequest
}

/** @internal Exported for tests. */
export function buildOutputConfig(effort: EffortLevel, taskBudget?: number) {
  if (taskBudget === undefined) return { effort }
  return { effort, task_budget: { total: Math.max(MIN_TASK_BUDGET, Math.floor(taskBudget)) } }
}

/** The provider caches everything up to the block with `cache_control`, so that goes on the last one. */
function systemBlocks(base: string, developer?: string): BetaTextBlockParam[] {
  const cache_control = { type: 'ephemeral' } as const
  if (!developer) return [{ type: 'text', text: base, cache_control }]
  return [
    { type: 'text', text: base },
    { type: 'text', text: developer, cache_control },
  ]
}
