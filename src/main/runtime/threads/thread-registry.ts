import { isDeepStrictEqual } from 'node:util'
import { isWorking, type ThreadStatus } from '../../../shared/daemon/threads.ts'
import type { ThreadMarks } from '../../db/index.ts'

interface KnownThread extends ThreadMarks {
  readonly conversationId: string
  status: ThreadStatus
  /** A turn was asked for, and the daemon has not answered yet. */
  isStarting: boolean
  /** Another task's message began the latest turn. */
  isRelaying: boolean
}

/**
 * Which task each thread belongs to, and what the daemon last said of it. It lives in memory: at a launch no thread
 * works. Only the marks are kept. What is said of an unknown thread, such as a deleted task's, is dropped.
 */
export class ThreadRegistry {
  readonly #threads = new Map<string, KnownThread>()
  readonly #keepMarks: (threadId: string, marks: ThreadMarks) => void

  constructor(
    tasksByThread: Iterable<[threadId: string, conversationId: string]>,
    marked: Iterable<[threadId: string, marks: ThreadMarks]>,
    keepMarks: (threadId: string, marks: ThreadMarks) => void,
  ) {
    this.#keepMarks = keepMarks
    for (const [threadId, conversationId] of tasksByThread) this.add(threadId, conversationId)
    for (const [threadId, marks] of marked) {
      const thread = this.#threads.get(threadId)
      if (thread) Object.assign(thread, marks, marks.lastError !== null && { status: 'error' })
    }
  }

  add(threadId: string, conversationId: string): void {
    this.#threads.set(threadId, {
      conversationId,
      status: 'idle',
      lastError: null,
      awaitsHandBack: false,
      isStarting: false,
      isRelaying: false,
    })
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

  /** Whether the person has stopped the thread's turn, and it has not ended yet. */
  readonly isStopping = (threadId: string): boolean => this.statusOf(threadId) === 'interrupting'

  marksOf(threadId: string): ThreadMarks {
    const { status = 'idle', lastError = null, awaitsHandBack = false } = this.#threads.get(threadId) ?? {}
    // A turn that was stopped ends with a sentence too, and is no failure.
    return { lastError: status === 'error' ? lastError : null, awaitsHandBack }
  }

  /** Whether another task's message began the thread's latest turn. */
  isRelaying(threadId: string): boolean {
    return this.#threads.get(threadId)?.isRelaying === true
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

  setAwaitsHandBack(threadId: string, awaitsHandBack: boolean): void {
    this.#update(threadId, { awaitsHandBack })
  }

  setStarting(threadId: string, isStarting: boolean): void {
    this.#update(threadId, { isStarting })
  }

  setRelaying(threadId: string, isRelaying: boolean): void {
    this.#update(threadId, { isRelaying })
  }

  #update(threadId: string, change: Partial<KnownThread>): void {
    const thread = this.#threads.get(threadId)
    if (!thread) return
    const before = this.marksOf(threadId)
    Object.assign(thread, change)
    const after = this.marksOf(threadId)
    if (!isDeepStrictEqual(before, after)) this.#keepMarks(threadId, after)
  }
}
