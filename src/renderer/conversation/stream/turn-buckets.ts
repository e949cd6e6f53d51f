import type { ThreadItem } from '../../../shared/daemon/thread-items.ts'
import type { DisplayTurn } from '../../../shared/daemon/threads.ts'
import type { ThreadStreamSnapshot } from './thread-stream-store.ts'

/** One turn's share of a snapshot. */
export interface TurnBucket {
  turnId: string
  /** Absent when the snapshot has items of the turn but not its record. */
  turn?: DisplayTurn
  items: ThreadItem[]
}

/** In the order of each turn's first item; turns that have no items yet come last. */
export function bucketByTurn({ items, turns }: Pick<ThreadStreamSnapshot, 'items' | 'turns'>): TurnBucket[] {
  const buckets = new Map<string, TurnBucket>()
  function bucketOf(turnId: string): TurnBucket {
    const bucket = buckets.get(turnId) ?? { turnId, items: [] }
    buckets.set(turnId, bucket)
    return bucket
  }
  for (const item of items) bucketOf(item.turnId).items.push(item)
  // A long task opens with only its newest items but with older turns too. Those must not pass for new ones.
  const newestWithItems = turns.findLastIndex(({ id }) => buckets.has(id))
  for (const [index, turn] of turns.entries()) {
    if (index > newestWithItems || buckets.has(turn.id)) bucketOf(turn.id).turn = turn
  }
  return [...buckets.values()]
}
