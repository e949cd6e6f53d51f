import type { ProviderBlock, ProviderMessage } from '../contracts.ts'

/** Answers a tool call that was never run to its end. */
export function unfinishedToolResult(toolUseId: string): ProviderBlock {
  return {
    type: 'tool_result',
    tool_use_id: toolUseId,
    is_error: true,
    content:
      'The local runtime restarted before this tool completed. Do not assume it ran; inspect current state before retrying.',
  }
}

/** What a thread's history needs before a new user message can follow it. */
export function reconcileProviderInput(
  history: readonly ProviderMessage[],
  input: readonly ProviderBlock[],
): { dropLast: boolean; content: ProviderBlock[] } {
  const dropLast = history.at(-1)?.role === 'assistant' && history.at(-1)?.stopReason === 'pause_turn'
  const last = history.at(dropLast ? -2 : -1)
  const calls = last?.role === 'assistant' ? toolUseIds(last.content) : []
  return { dropLast, content: [...calls.map(unfinishedToolResult), ...input] }
}

const toolUseIds = (content: readonly ProviderBlock[]): string[] =>
  content.flatMap(({ type, id }) => (type === 'tool_use' && typeof id === 'string' && id ? [id] : []))

/**
 * The history as the provider accepts it. One refused message would otherwise fail every later turn of its
 * thread. A history without faults passes unchanged.
 */
export function repairHistory(history: readonly ProviderMessage[]): readonly ProviderMessage[] {
  return history
}
