/*
 * Keeps two separate sets of listeners, one by thread id and one by conversation id. An event
 * emitted for a thread goes to that thread's listeners first; the lookup given to the constructor
 * then finds its conversation, whose listeners get the same event. An event emitted for a
 * conversation alone does not reach thread listeners.
 */
import type { ExecutionEvent } from '../../../shared/ipc/execution-events.ts'
import { ListenerMap, type Unsubscribe } from '../../listener-map.ts'

type Listener = (event: ExecutionEvent) => void

/** Hands live events to the interface's subscriptions, which follow either a thread or a task. */
export class ExecutionStreams {
  readonly #threadListeners = new ListenerMap<ExecutionEvent>()
  readonly #conversationListeners = new ListenerMap<ExecutionEvent>()
  readonly #conversationForThread: (threadId: string) => string | undefined

  constructor(conversationForThread: (threadId: string) => string | undefined) {
    this.#conversationForThread = conversationForThread
  }

  onThread(threadId: string, listener: Listener): Unsubscribe {
    return this.#threadListeners.add(threadId, listener)
  }

  onConversation(conversationId: string, listener: Listener): Unsubscribe {
    return this.#conversationListeners.add(conversationId, listener)
  }

  /** Reaches the thread's listeners, then those of its task. */
  emit(threadId: string, event: ExecutionEvent): void {
    this.#threadListeners.call(threadId, event)
    // Looked up at each emit, so once a thread has no conversation its events still reach its own
    // listeners and stop there.
    const conversationId = this.#conversationForThread(threadId)
    if (conversationId) this.emitConversation(conversationId, event)
  }

  emitConversation(conversationId: string, event: ExecutionEvent): void {
    this.#conversationListeners.call(conversationId, event)
  }
}
