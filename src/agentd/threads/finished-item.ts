import type { ThreadItem } from '../../shared/thread-items.ts'
import type { ThreadState, ThreadStore } from '../contracts.ts'

/** Adds an item that is complete as soon as it exists. */
export function addFinishedItem(store: ThreadStore, state: ThreadState, item: ThreadItem): void {
  const threadId = state.thread.id
  store.putItem(state, item)
  store.publish(threadId, 'item/started', { threadId, item })
  store.publish(threadId, 'item/completed', { threadId, item })
}
