import type { DaemonNotifications } from '../../shared/daemon-methods.ts'
import { now } from '../../shared/identifiers.ts'
import { RpcCallError, RpcError } from '../../shared/rpc.ts'
import type { HostLink, ThreadState, ThreadStore } from '../contracts.ts'
import type { RolloutLogs } from './rollout-log.ts'
import { putItem, putTurn } from './thread-state.ts'

/** Past this, a command's output is sent and no longer logged: replay has no use for it, and logs must stay short. */
const LOGGED_OUTPUT_BYTES = 256 * 1024

/** Every thread in memory, each with a log that holds at least what the main process has seen. */
export function threadStore(
  threads: Map<string, ThreadState>,
  logs: RolloutLogs,
  notify: HostLink['notify'],
): ThreadStore {
  /** Bytes of output logged for each command that runs now. */
  const loggedOutput = new Map<string, number>()

  function isLogged<M extends keyof DaemonNotifications>(method: M, params: DaemonNotifications[M]): boolean {
    if (method === 'item/completed') {
      loggedOutput.delete((params as DaemonNotifications['item/completed']).item.id)
    }
    if (method !== 'item/commandExecution/outputDelta') return true
    const { itemId, chunk } = params as DaemonNotifications['item/commandExecution/outputDelta']
    const logged = (loggedOutput.get(itemId) ?? 0) + Buffer.byteLength(chunk)
    if (logged > LOGGED_OUTPUT_BYTES) return false
    loggedOutput.set(itemId, logged)
    return true
  }

  const store: ThreadStore = {
    publish(threadId, method, params) {
      if (threads.has(threadId) && isLogged(method, params)) logs.append(threadId, { method, params })
      notify(method, params)
    },
    appendInternal(threadId, record) {
      if (threads.has(threadId)) logs.append(threadId, record)
    },
    putItem,
    putTurn,
    setStatus(state, status) {
      state.thread = { ...state.thread, status, updatedAt: now() }
      store.publish(state.thread.id, 'thread/status/changed', { threadId: state.thread.id, status })
    },
    requireThread(threadId) {
      const state = threads.get(threadId)
      if (!state) throw new RpcCallError(RpcError.ThreadNotFound, `Thread ${threadId} was not found.`)
      return state
    },
  }
  return store
}
