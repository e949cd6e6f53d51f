import type { ThreadItem } from '../../shared/daemon/thread-items.ts'
import type { ExecutionConfig, ExecutionThread, TurnRecord } from '../../shared/daemon/threads.ts'
import type { ProviderMessage, ThreadState } from '../contracts.ts'

/** `readHistory` is asked when the thread first needs its history, and only then. */
export function newThreadState(
  thread: ExecutionThread,
  config: ExecutionConfig,
  readHistory: () => ProviderMessage[] = () => [],
): ThreadState {
  let history: ProviderMessage[] | undefined
  return {
    thread,
    config,
    items: new Map(),
    turns: new Map(),
    discardedTurnIds: [],
    get providerMessages() {
      history ??= readHistory()
      return history
    },
    set providerMessages(messages) {
      history = messages
    },
  }
}

/** What a discarded turn still has to tell comes too late. */
export function putItem({ items, discardedTurnIds }: ThreadState, item: ThreadItem): void {
  if (!discardedTurnIds.includes(item.turnId)) items.set(item.id, item)
}

export const putTurn = ({ turns }: ThreadState, turn: TurnRecord): void => void turns.set(turn.id, turn)

/** Takes a discarded attempt out of a thread, which is idle then. */
export function removeFrom(state: ThreadState, turnIds: string[], itemIds: string[]): void {
  for (const id of turnIds) state.turns.delete(id)
  state.discardedTurnIds.push(...turnIds)
  for (const id of itemIds) state.items.delete(id)
  state.thread = { ...state.thread, status: 'idle' }
}

/**
 * Gives back to a thread the turns and items that its log has lost, or of which it has only the beginning, each where
 * it was. Returns whether there were any. The provider history lacks them too, so the next turn makes it anew.
 */
export function addLost(state: ThreadState, turns: TurnRecord[], items: ThreadItem[]): boolean {
  const isLost = (item: ThreadItem) => {
    const known = state.items.get(item.id)
    if (known?.type === 'agentMessage' && item.type === 'agentMessage')
      return known.text.length < item.text.length
    return !known && !state.discardedTurnIds.includes(item.turnId)
  }
  const lost = items.filter(isLost)
  if (lost.length === 0) return false
  const turnIds = new Set(lost.map(({ turnId }) => turnId))
  const lostTurns = turns.filter(({ id }) => turnIds.has(id) && !state.turns.has(id))
  state.items = byId([...state.items.values(), ...lost].sort((a, b) => a.createdAt - b.createdAt))
  state.turns = byId([...state.turns.values(), ...lostTurns].sort((a, b) => a.startedAt - b.startedAt))
  state.providerMessages = []
  return true
}

const byId = <T extends { id: string }>(records: T[]): Map<string, T> =>
  new Map(records.map(record => [record.id, record]))
