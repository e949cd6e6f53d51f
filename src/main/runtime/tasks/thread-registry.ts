import { isWorking, type ThreadStatus } from '../../../shared/daemon/threads.ts'

interface KnownThread {
  readonly conversationId: string
  status: ThreadStatus
  /** The sentence of its latest failure. */
  lastError: string | null
  /** A turn was asked for, and the daemon has not answered yet. */
  isStarting: boolean
}

/**
 * Which task each thread belongs to, and what the daemon last said of it. It lives in memory: at a launch every
 * thread is idle. What is said of an unknown thread, such as a deleted task's, is dropped.
 */
export class ThreadRegistry {
  readonly #threads = new Map<string, KnownThread>()

  constructor(tasksByThread: Iterable<[threadId: string, conversationId: string]>) {
    for (const [threadId, conversationId] of tasksByThread) this.add(threadId, conversationId)
  }

  add(threadId: string, conversationId: string): void {
    this.#threads.set(threadId, { conversationId, status: 'idle', lastError: null, isStarting: false })
  }

  remove(threadId: string): void {
    this.#threads.delete(threadId)
  }

  ids(): string[] {
    return [...this.#threads.keys()]
  }

  readonly conversationForThread = (threadId: string): string | undefined =>
    this.#threads.get(threadId)?.conversationId

  statusOf(threadId: string): ThreadStatus {
    return this.#threads.get(threadId)?.status ?? 'idle'
  }

  /** Only while the thread is in error. */
  lastErrorOf(threadId: string): string | null {
    const thread = this.#threads.get(threadId)
    return thread?.status === 'error' ? thread.lastError : null
  }

  /** Whether a turn is under way, or asked for. Queued messages do not count. */
  isBusy(threadId: string): boolean {
    const thread = this.#threads.get(threadId)
    return thread !== undefined && (thread.isStarting || isWorking(thread.status))
  }

  get isAnyBusy(): boolean {
    return this.ids().some(threadId => this.isBusy(threadId))
  }

  setStatus(threadId: string, status: ThreadStatus): void {
    this.#update(threadId, { status })
  }

  setLastError(threadId: string, lastError: string | null): void {
    this.#update(threadId, { lastError })
  }

  setStarting(threadId: string, isStarting: boolean): void {
    this.#update(threadId, { isStarting })
  }

  #update(threadId: string, change: Partial<KnownThread>): void {
    const thread = this.#threads.get(threadId)
    if (thread) Object.assign(thread, change)
  }
}
