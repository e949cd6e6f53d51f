import type { ThreadItem } from '../../shared/thread-items.ts'
import type { ThreadState, ThreadStore } from '../contracts.ts'

/** Ends what a turn, or one of its calls, has left open in the timeline: it would look busy for ever. */
export function endOpenItems(
  store: ThreadStore,
  state: ThreadState,
  { turnId, callId }: { turnId: string; callId?: string },
  { status, reason }: { status: 'failed' | 'interrupted'; reason: string },
): void {
  const threadId = state.thread.id
  for (const open of state.items.values()) {
    if (open.turnId !== turnId || !('status' in open)) continue
    if (open.status !== 'running' && open.status !== 'pending') continue
    if (callId !== undefined && !('callId' in open && open.callId === callId)) continue
    const item = {
      ...open,
      status,
      ...('resultSummary' in open && { resultSummary: reason }),
    } as ThreadItem
    store.putItem(state, item)
    store.publish(threadId, 'item/completed', { threadId, item })
  }
}
