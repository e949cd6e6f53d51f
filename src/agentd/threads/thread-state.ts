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

export const putItem = ({ items }: ThreadState, item: ThreadItem): void => void items.set(item.id, item)

export const putTurn = ({ turns }: ThreadState, turn: TurnRecord): void => void turns.set(turn.id, turn)

/** Takes a discarded attempt out of a thread, which is idle then. */
export function removeFrom(state: ThreadState, turnIds: string[], itemIds: string[]): void {
  for (const id of turnIds) state.turns.delete(id)
  state.discardedTurnIds.push(...turnIds)
  for (const id of itemIds) state.items.delete(id)
  state.thread = { ...state.thread, status: 'idle' }
}
