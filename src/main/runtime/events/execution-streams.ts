/*
 * Keeps two tables of listeners, one keyed by thread id and one by conversation id. An event
 * emitted for a thread goes to that thread's listeners first; the lookup given to the constructor
 * then names the conversation whose listeners get it too. An event emitted for a conversation
 * directly passes the thread listeners by.
 */
import type { ExecutionEvent } from '../../../shared/ipc/execution-events.ts'
import type { Unsubscribe } from '../../../shared/ipc/services.ts'
import { ListenerMap } from '../../listener-map.ts'

type Listener = (event: ExecutionEvent) => void

/** Hands live events to the interface's subscriptions, which follow either a thread or a task. */
export class ExecutionStreams {
  readonly #ofThreads = new ListenerMap<ExecutionEvent>()
  readonly #ofConversations = new ListenerMap<ExecutionEvent>()
  readonly #taskOf: (threadId: string) => string | undefined

  constructor(taskOf: (threadId: string) => string | undefined) {
    this.#taskOf = taskOf
  }

  onThread(threadId: string, listener: Listener): Unsubscribe {
    return this.#ofThreads.add(threadId, listener)
  }

  onConversation(conversationId: string, listener: Listener): Unsubscribe {
    return this.#ofConversations.add(conversationId, listener)
  }

  /** Reaches the thread's listeners, then those of its task. */
  emit(threadId: string, event: ExecutionEvent): void {
    this.#ofThreads.call(threadId, event)
    const conversationId = this.#taskOf(threadId)
    // When the lookup finds no conversation, the event stops at the thread's own listeners,
    // without an error.
    if (conversationId) this.emitConversation(conversationId, event)
  }

  emitConversation(conversationId: string, event: ExecutionEvent): void {
    this.#ofConversations.call(conversationId, event)
  }
}
