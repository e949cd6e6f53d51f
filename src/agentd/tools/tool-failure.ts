import type { ThreadItem } from '../../shared/thread-items.ts'
import type { ThreadStore, ToolCall, ToolResult } from '../contracts.ts'
import { errMessage } from '../rpc-peer.ts'

/** Makes whatever a tool throws a result that the model reads, except when the turn itself is cancelled. */
export async function toolFailureAsResult(
  store: ThreadStore,
  call: ToolCall<unknown>,
  run: () => ToolResult | Promise<ToolResult>,
): Promise<ToolResult> {
  try {
    return await run()
  } catch (error) {
    const text = errMessage(error)
    endOpenToolItems(store, call, text)
    if (call.signal.aborted) throw error
    return { success: false, text }
  }
}

/** What a broken call has left open in the timeline would look busy for ever. */
function endOpenToolItems(
  store: ThreadStore,
  { state, turn, callId, signal }: ToolCall<unknown>,
  message: string,
): void {
  const threadId = state.thread.id
  const isOpen = (item: ThreadItem) =>
    item.turnId === turn.id &&
    'callId' in item &&
    item.callId === callId &&
    (item.status === 'running' || item.status === 'pending')
  for (const open of [...state.items.values()].filter(isOpen)) {
    const item = {
      ...open,
      status: signal.aborted ? 'interrupted' : 'failed',
      ...('resultSummary' in open && { resultSummary: message }),
    } as ThreadItem
    store.putItem(state, item)
    store.publish(threadId, 'item/completed', { threadId, item })
  }
}
