import { existsSync } from 'node:fs'
import { errMessage } from '../../shared/err-message.ts'
import type { ThreadState } from '../contracts.ts'
import { endsBetweenTurns } from './log-tail.ts'
import { type FallbackConfig, replayLog } from './replay.ts'
import type { RolloutLogs } from './rollout-log.ts'
import { shortenLog } from './shorten-log.ts'

/** How long a thread stays in memory after its last use. */
const IDLE_MS = 2 * 60 * 1000

export interface ThreadCacheOptions {
  logs: RolloutLogs
  fallbackConfig: FallbackConfig
  /** Whether a turn of the thread is under way, which then has to stay. */
  isRunning: (threadId: string) => boolean
  complain: (message: string) => void
}

/**
 * The threads in use. Years of work leave thousands of logs, so each is read only when its thread is first asked for,
 * and the thread is let go once it has been idle for a while.
 */
export class ThreadCache {
  readonly #options: ThreadCacheOptions
  readonly #threads = new Map<string, { state: ThreadState; usedAt: number }>()

  constructor(options: ThreadCacheOptions) {
    this.#options = options
  }

  /** Whether the thread is in memory, as everything is that something works on. */
  has(threadId: string): boolean {
    return this.#threads.has(threadId)
  }

  /** Undefined when no log tells of the thread. */
  get(threadId: string): ThreadState | undefined {
    const path = this.#options.logs.path(threadId)
    const state = this.#threads.get(threadId)?.state ?? (existsSync(path) ? this.#read(path) : undefined)
    // Different ids can lead to the same file.
    if (state?.thread.id !== threadId) return undefined
    this.add(state)
    return state
  }

  add(state: ThreadState): void {
    this.#threads.set(state.thread.id, { state, usedAt: performance.now() })
  }

  delete(threadId: string): void {
    this.#threads.delete(threadId)
  }

  /** The first of all threads, as many as asked for. */
  oldest(count: number): ThreadState[] {
    const paths = this.#options.logs.paths().slice(0, count)
    return paths.flatMap(path => this.#read(path) ?? [])
  }

  /** The threads that an earlier daemon may have left in the middle of a turn. */
  unfinished(): ThreadState[] {
    return this.#options.logs.paths().flatMap(path => this.#read(path, { unlessBetweenTurns: true }) ?? [])
  }

  /** Lets go of the threads that have been idle for long. Their logs are shortened now, when nobody waits for them. */
  letGoOfIdle(at = performance.now()): void {
    const { logs, isRunning } = this.#options
    for (const [threadId, thread] of this.#threads) {
      if (isRunning(threadId)) thread.usedAt = at
      if (at - thread.usedAt < IDLE_MS) continue
      this.#shortenLog(thread.state)
      // Only this process knows what its log lacks.
      if (!logs.lacksRecords(threadId)) this.#threads.delete(threadId)
    }
  }

  /** For the end of this process, which alone knows what a full disk has kept out of the logs. */
  completeLogs(): void {
    const { logs } = this.#options
    for (const [threadId, { state }] of this.#threads)
      if (logs.lacksRecords(threadId)) this.#shortenLog(state)
  }

  #shortenLog(state: ThreadState): void {
    const { logs, complain } = this.#options
    try {
      shortenLog(logs, state)
    } catch (error) {
      complain(`could not shorten the log of task ${state.thread.id}: ${errMessage(error)}`)
    }
  }

  /** A log that cannot be read is reported, and keeps nobody from the others. */
  #read(path: string, { unlessBetweenTurns = false } = {}): ThreadState | undefined {
    const { fallbackConfig, complain } = this.#options
    try {
      return unlessBetweenTurns && endsBetweenTurns(path) ? undefined : replayLog(path, fallbackConfig)
    } catch (error) {
      complain(`could not read the task log ${path}: ${errMessage(error)}`)
      return undefined
    }
  }
}
