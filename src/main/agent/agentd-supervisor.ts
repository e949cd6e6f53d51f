import { within } from '../../node/within.ts'
import type { Utilities, Utility } from '../../platform/contract.ts'
import { BRAND } from '../../shared/brand.ts'
import { RpcCallError, RpcError } from '../../shared/daemon/rpc.ts'
import { errMessage } from '../../shared/err-message.ts'
import type { AgentLog } from './agent-log.ts'
import type { AgentdClient } from './agentd-client.ts'
import { AgentdUnavailableError, utilityTransport } from './agentd-transport.ts'

const SPAWN_TIMEOUT_MS = 10_000
const INITIALIZE_TIMEOUT_MS = 30_000
const SHUTDOWN_ANSWER_MS = 1000
const SHUTDOWN_EXIT_MS = 1500
const FIRST_RESTART_DELAY_MS = 250
const LONGEST_RESTART_DELAY_MS = 5000

export interface CrashReport {
  code: number
  /** The turns that were running. */
  interrupted: { threadId: string; turnId: string }[]
  willRestart: boolean
  restartInMs?: number
}

export interface ReadyReport {
  /** False for the start that `start` asked for, true for a restart after an exit. */
  restart: boolean
  /**
   * True when `start` had failed and this restart makes up for it: whatever the owner does after a good start
   * has not been done yet.
   */
  recoversStart: boolean
  /** Threads whose turn an exit cut short and that have not been resumed since. */
  resumableThreadIds: string[]
}

export interface AgentdSupervisorOptions {
  utility: Utilities
  /** The daemon's built entry. */
  modulePath: string
  client: AgentdClient
  cwd: string
  /** All of it: nothing is added. */
  env: Record<string, string>
  onStderr: (text: string) => void
  log: AgentLog
  onCrash: (report: CrashReport) => void
  onRestartFailed: (error: unknown) => void
  /** The start is complete when this has returned, so it must not wait for `start` itself. */
  onReady: (report: ReadyReport) => Promise<void>
  /** The longest run of restarts without a good start in between. */
  maxRestarts?: number
}

/** Keeps one daemon process alive, never two. */
export class UtilityAgentdSupervisor {
  readonly #options: AgentdSupervisorOptions
  readonly #maxRestarts: number
  readonly #activeTurns = new Map<string, string>()
  readonly #resumable = new Set<string>()
  #child: Utility | undefined
  /** The start that made the child; settles when it is complete. */
  #started: Promise<void> = Promise.resolve()
  #nextRestart: NodeJS.Timeout | undefined
  #restarts = 0
  #startFailed = false
  #stopping = false

  constructor(options: AgentdSupervisorOptions) {
    this.#options = options
    this.#maxRestarts = options.maxRestarts ?? 8
  }

  /** Joins a start that is under way, and takes the place of a restart that still waits. */
  async start(): Promise<void> {
    if (!this.#child) {
      this.#cancelRestart()
      this.#stopping = false
      this.#restarts = 0
      this.#launch(false)
    }
    // The caller of `start` runs the after-start steps itself, so this start makes up for no failed one.
    this.#startFailed = false
    try {
      await this.#started
    } catch (error) {
      this.#startFailed = true
      throw error
    }
  }

  async stop(): Promise<void> {
    this.#stopping = true
    this.#cancelRestart()
    const child = this.#child
    if (!child) return
    const ended = new Promise(resolve => child.once('ended', resolve))
    try {
      await this.#options.client.request('shutdown', {}, SHUTDOWN_ANSWER_MS)
    } catch {
      // The daemon did not take the request to shut down, so it is killed.
      child.kill()
    }
    await within(SHUTDOWN_EXIT_MS, ended)
    if (this.#child === child) {
      child.kill()
      this.#child = undefined
    }
    this.#options.client.detach(new AgentdUnavailableError('The agent runtime is shutting down.'))
  }

  /** Whether another daemon will follow by itself. */
  get isRestartDue(): boolean {
    return this.#nextRestart !== undefined
  }

  noteTurnStarted(threadId: string, turnId: string): void {
    this.#activeTurns.set(threadId, turnId)
  }

  noteTurnEnded(threadId: string): void {
    this.#activeTurns.delete(threadId)
  }

  activeTurnId(threadId: string): string | undefined {
    return this.#activeTurns.get(threadId)
  }

  resumableThreadIds(): string[] {
    return [...this.#resumable]
  }

  markResumed(threadId: string): void {
    this.#resumable.delete(threadId)
  }

  /** For development: ends the daemon as a crash would. */
  crash(): void {
    this.#child?.kill()
  }

  #launch(restart: boolean): void {
    const { utility, modulePath, cwd, env } = this.#options
    this.#child = utility.start(modulePath, { cwd, env, title: `${BRAND.name} Agent Runtime` })
    this.#started = this.#bringUp(this.#child, restart)
  }

  async #bringUp(child: Utility, restart: boolean): Promise<void> {
    const { client, log, onReady } = this.#options
    await this.#attach(child)
    try {
      await client.initialize(INITIALIZE_TIMEOUT_MS)
    } catch (error) {
      const ended = new Promise(resolve => child.once('ended', resolve))
      child.kill()
      // Only its end tells whether another one follows.
      if (this.#child === child) await ended
      throw error
    }
    log({ event: 'agentd_started', pid: child.pid, restart })
    const resumableThreadIds = this.resumableThreadIds()
    await onReady({ restart, recoversStart: this.#startFailed, resumableThreadIds })
    this.#startFailed = false
    // Reset the count only if this child still lives; one that died again continues the run of restarts.
    if (this.#child === child) this.#restarts = 0
  }

  /** Resolves once the process runs and the client speaks with it. */
  #attach(child: Utility): Promise<void> {
    return new Promise((resolve, reject) => {
      let running = false
      const fail = (message: string) => {
        clearTimeout(timer)
        if (this.#child === child) this.#child = undefined
        reject(new Error(message))
      }
      const timer = setTimeout(() => {
        child.kill()
        fail('agentd did not spawn within 10s (no spawn or exit event)')
      }, SPAWN_TIMEOUT_MS)

      child.stderr.setEncoding('utf8').on('data', this.#options.onStderr)
      // Comes before the transport's own listener, so that waiting requests learn the true reason.
      child.once('ended', ({ code }) => {
        if (running) this.#ended(child, code)
        else fail(`agentd exited during startup (${code})`)
      })
      child.once('started', () => {
        // Too late: the start has failed, and the process is on its way out.
        if (this.#child !== child) return
        running = true
        clearTimeout(timer)
        this.#options.client.attach(utilityTransport(child))
        resolve()
      })
    })
  }

  #ended(child: Utility, code: number): void {
    // `stop` has already let go of a child that would not end.
    if (this.#child !== child) return
    this.#child = undefined
    const { client, log, onCrash } = this.#options
    client.detach(new RpcCallError(RpcError.Internal, 'The agent runtime exited while work was in flight.'))

    const interrupted = [...this.#activeTurns].map(([threadId, turnId]) => ({ threadId, turnId }))
    for (const { threadId } of interrupted) this.#resumable.add(threadId)
    this.#activeTurns.clear()
    if (this.#stopping) return

    const willRestart = this.#restarts < this.#maxRestarts
    log({ event: 'agentd_crashed', code, willRestart })
    if (!willRestart) {
      onCrash({ code, interrupted, willRestart })
      return
    }
    const restartInMs = Math.min(LONGEST_RESTART_DELAY_MS, FIRST_RESTART_DELAY_MS * 2 ** this.#restarts)
    this.#nextRestart = setTimeout(() => void this.#restart(), restartInMs)
    onCrash({ code, interrupted, willRestart, restartInMs })
  }

  #cancelRestart(): void {
    clearTimeout(this.#nextRestart)
    this.#nextRestart = undefined
  }

  async #restart(): Promise<void> {
    this.#nextRestart = undefined
    this.#restarts++
    try {
      this.#launch(true)
      await this.#started
    } catch (error) {
      this.#options.log({ event: 'agentd_restart_failed', message: errMessage(error) })
      this.#options.onRestartFailed(error)
    }
  }
}
