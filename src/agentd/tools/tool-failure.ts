import { errMessage } from '../../shared/err-message.ts'
import type { ThreadStore, ToolCall, ToolResult } from '../contracts.ts'
import { endOpenItems } from '../threads/timeline.ts'

/** Makes whatever a tool throws a result that the model reads, except when the turn itself is cancelled. */
export async function toolFailureAsResult(
  store: ThreadStore,
  { state, turn, callId, signal }: ToolCall<unknown>,
  run: () => ToolResult | Promise<ToolResult>,
): Promise<ToolResult> {
  try {
    return await run()
  } catch (error) {
    const reason = errMessage(error)
    const status = signal.aborted ? 'interrupted' : 'failed'
    endOpenItems(store, state, { turnId: turn.id, callId }, { status, reason })
    if (signal.aborted) throw error
    return { success: false, text: reason }
  }
}
