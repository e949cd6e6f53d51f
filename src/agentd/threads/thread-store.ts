import type { DaemonNotifications } from '../../shared/daemon/methods.ts'
import { RpcCallError, RpcError } from '../../shared/daemon/rpc.ts'
import { now } from '../../shared/identifiers.ts'
import type { HostLink, ThreadStore } from '../contracts.ts'
import type { RolloutLogs } from './rollout-log.ts'
import type { ThreadCache } from './thread-cache.ts'
import { putItem, putTurn } from './thread-state.ts'

/** Past this, a command's output is sent and no longer logged: replay has no use for it, and logs must stay short. */
const LOGGED_OUTPUT_BYTES = 256 * 1024

/** The daemon's threads, each with a log that holds at least what the main process has seen. */
export function threadStore(
  threads: Pick<ThreadCache, 'has' | 'get'>,
  logs: Pick<RolloutLogs, 'append'>,
  notify: HostLink['notify'],
): ThreadStore {
  /** Bytes of output of each command that runs now. */
  const output = new Map<string, number>()

  function isLogged<M extends keyof DaemonNotifications>(method: M, params: DaemonNotifications[M]): boolean {
    if (method === 'item/completed') {
      output.delete((params as DaemonNotifications['item/completed']).item.id)
    }
    if (method !== 'item/commandExecution/outputDelta') return true
    const { itemId, chunk } = params as DaemonNotifications['item/commandExecution/outputDelta']
    const soFar = (output.get(itemId) ?? 0) + Buffer.byteLength(chunk)
    output.set(itemId, soFar)
    return soFar <= LOGGED_OUTPUT_BYTES
  }

  const store: ThreadStore = {
    publish(threadId, method, params) {
      try {
        if (threads.has(threadId) && isLogged(method, params)) logs.append(threadId, { method, params })
      } catch (error) {
        // The item has ended all the same, and nothing else would say so: it would look busy for ever.
        if (method === 'item/completed') notify(method, params)
        throw error
      }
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
