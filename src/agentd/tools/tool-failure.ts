import type { ThreadItem } from '../../shared/thread-items.ts'
import type { TurnRecord } from '../../shared/threads.ts'
import type { ThreadState, ThreadStore, ToolResult } from '../contracts.ts'
import { errMessage } from '../rpc-peer.ts'

/** Makes whatever a tool throws a result that the model reads, except when the turn itself is cancelled. */
export async function toolFailureAsResult(
  signal: AbortSignal,
  run: () => Promise<ToolResult>,
  onFailure: (message: string) => void,
): Promise<ToolResult> {
  try {
    return await run()
  } catch (error) {
    if (signal.aborted) throw error
    const text = errMessage(error)
    onFailure(text)
    return { success: false, text }
  }
}

/** Ends what a failed call has left open in the timeline. */
export function failOpenToolItems(
  store: ThreadStore,
  state: ThreadState,
  turn: TurnRecord,
  callId: string,
  message: string,
): void {
  const threadId = state.thread.id
  for (const open of [...state.items.values()].filter(item => isOpen(item, turn.id, callId))) {
    const item = {
      ...open,
      status: 'failed',
      ...('resultSummary' in open && { resultSummary: message }),
    } as ThreadItem
    store.putItem(state, item)
    store.publish(threadId, 'item/completed', { threadId, item })
  }
}

const isOpen = (item: ThreadItem, turnId: string, callId: string): boolean =>
  item.turnId === turnId &&
  'callId' in item &&
  item.callId === callId &&
  (item.status === 'running' || item.status === 'pending')
