import type { ThreadItem } from '../../shared/daemon/thread-items.ts'
import { now, uuidv7 } from '../../shared/identifiers.ts'
import type { ThreadState, ThreadStore } from '../contracts.ts'

/** What every new item of a turn has. */
export const newItem = (turnId: string) => ({ id: uuidv7(), turnId, createdAt: now() })

/** Publishes an item as started, and returns the function that completes it. */
export function beginItem<Item extends ThreadItem>(
  store: ThreadStore,
  state: ThreadState,
  item: Item,
): (changes: Partial<Item>) => void {
  const threadId = state.thread.id
  store.putItem(state, item)
  store.publish(threadId, 'item/started', { threadId, item })
  return changes => finishItem(store, state, { ...item, ...changes })
}

/** Adds an item that is complete as soon as it exists. */
export const addFinishedItem = (store: ThreadStore, state: ThreadState, item: ThreadItem): void =>
  beginItem(store, state, item)({})

/** Ends what a turn, or one of its calls, has left open: it would look busy for ever. */
export function endOpenItems(
  store: ThreadStore,
  state: ThreadState,
  { turnId, callId }: { turnId: string; callId?: string },
  { status, reason }: { status: 'failed' | 'interrupted'; reason: string },
): void {
  for (const item of state.items.values()) {
    if (item.turnId !== turnId || !('status' in item)) continue
    if (item.status !== 'running' && item.status !== 'pending') continue
    if (callId !== undefined && !('callId' in item && item.callId === callId)) continue
    finishItem(store, state, {
      ...item,
      status,
      ...('resultSummary' in item && { resultSummary: reason }),
    } as ThreadItem)
  }
}

function finishItem(store: ThreadStore, state: ThreadState, item: ThreadItem): void {
  const threadId = state.thread.id
  store.putItem(state, item)
  store.publish(threadId, 'item/completed', { threadId, item })
}
