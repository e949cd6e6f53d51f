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
  startItem(store, state, item)
  return changes => finishItem(store, state, { ...item, ...changes })
}

/** Publishes an item as started: anew once its action really runs, which may be long after it was asked for. */
export function startItem(store: ThreadStore, state: ThreadState, item: ThreadItem): void {
  const threadId = state.thread.id
  store.putItem(state, item)
  store.publish(threadId, 'item/started', { threadId, item })
}

/** Adds an item that is complete as soon as it exists. */
export const addFinishedItem = (store: ThreadStore, state: ThreadState, item: ThreadItem): void =>
  beginItem(store, state, item)({})

/** A turn, or one of its calls. */
interface PartOfThread {
  turnId: string
  callId?: string
}

/** Ends what a turn, or one of its calls, has left open: it would look busy for ever. */
export function endOpenItems(
  store: ThreadStore,
  state: ThreadState,
  part: PartOfThread,
  { status, reason }: { status: 'failed' | 'interrupted'; reason: string },
): void {
  for (const item of openItems(state, part)) {
    const ended = { ...item, status, ...('resultSummary' in item && { resultSummary: reason }) }
    finishItem(store, state, ended as ThreadItem)
  }
}

/** What a turn, or one of its calls, has begun and not ended. */
function openItems(state: ThreadState, { turnId, callId }: PartOfThread): ThreadItem[] {
  return [...state.items.values()].filter(
    item =>
      item.turnId === turnId &&
      'status' in item &&
      isOpen(item) &&
      (callId === undefined || ('callId' in item && item.callId === callId)),
  )
}

/** Whether a turn, or an item that has a status, has not ended yet. */
export const isOpen = ({ status }: { status: string }): boolean =>
  status === 'running' || status === 'pending'

export function finishItem(store: ThreadStore, state: ThreadState, item: ThreadItem): void {
  const threadId = state.thread.id
  store.putItem(state, item)
  store.publish(threadId, 'item/completed', { threadId, item })
}
