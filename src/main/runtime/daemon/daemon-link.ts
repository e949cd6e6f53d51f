import { rm } from 'node:fs/promises'
import { setImmediate as nextRound } from 'node:timers/promises'
import { ProcessGroupRegistry } from '../../../node/process-groups.ts'
import { rolloutFile } from '../../../node/rollout-file.ts'
import type { Utilities } from '../../../platform/contract.ts'
import type { RuntimeHealth } from '../../../shared/application.ts'
import { BRAND } from '../../../shared/brand.ts'
import type { DaemonRequests, InitializeResult } from '../../../shared/daemon/methods.ts'
import { errMessage } from '../../../shared/err-message.ts'
import { AgentdClient } from '../../agent/agentd-client.ts'
import { type CrashReport, type ReadyReport, UtilityAgentdSupervisor } from '../../agent/agentd-supervisor.ts'
import type { HostHandlers } from '../../agent/client-capabilities.ts'
import { RotatingFile } from '../../log/index.ts'
import type { PathResolver } from '../../paths/index.ts'
import { attempt, logTo } from '../threads/logging.ts'
import { daemonEnvironment } from './daemon-environment.ts'
import { resumeThreads } from './resume-threads.ts'
import { RuntimeHealthState } from './runtime-health.ts'

export interface DaemonLinkOptions {
  utility: Utilities
  /** The daemon's built entry. */
  agentdModule: string
  paths: PathResolver
  version: string
  devFixtures: boolean
  /** Whether nothing can be written to the databases. */
  readOnly: boolean
  handlers: HostHandlers
  /** What a start does before the daemon is spawned. */
  beforeStart: () => Promise<void>
  /** Runs once, when a daemon is ready for the first time, be it the first one started or a later one. */
  afterFirstLink: () => void
}

/** Our connection to whichever daemon runs at the moment: its start and end, its health, and the wait for it. */
export class DaemonLink {
  readonly client: AgentdClient
  readonly health = new RuntimeHealthState()
  readonly supervisor: UtilityAgentdSupervisor
  readonly #options: DaemonLinkOptions
  readonly #readyListeners: (() => void)[] = []
  readonly #crashListeners: ((report: CrashReport) => void)[] = []
  #startPromise: Promise<void> | undefined
  #isStarting = false
  #isStopping = false
  /** What the latest daemon said of itself that was announced. */
  #announced: InitializeResult | undefined

  constructor(options: DaemonLinkOptions) {
    this.#options = options
    const { utility, agentdModule, paths, version, devFixtures, readOnly, handlers } = options
    this.client = new AgentdClient({
      handlers,
      capabilities: {
        dynamicTools: true,
        // Nothing may run on an answer that cannot be written down, the guardian's included.
        approvals: readOnly ? 'none' : 'client',
        guardian: !readOnly,
        fileWatch: false,
        modelProxy: true,
      },
      clientInfo: { name: BRAND.name, version },
      log: logTo('agentd.rpc'),
    })
    const daemonLog = new RotatingFile(paths.agentdLog)
    this.supervisor = new UtilityAgentdSupervisor({
      utility,
      modulePath: agentdModule,
      client: this.client,
      cwd: paths.workspace,
      env: daemonEnvironment(process.env, paths, devFixtures),
      onStderr: text => daemonLog.append(text),
      log: logTo('agentd.supervisor'),
      onCrash: report => this.#onCrash(report),
      onRestartFailed: error => this.#onStartFailed(error),
      onReady: report => this.#onReady(report),
    })
    this.client.on('turn/started', ({ threadId, turn }) => this.supervisor.noteTurnStarted(threadId, turn.id))
    this.client.on('turn/completed', ({ threadId }) => this.supervisor.noteTurnEnded(threadId))
  }

  /** True from the moment the application begins to quit. */
  get isStopping(): boolean {
    return this.#isStopping
  }

  activeTurnId(threadId: string): string | undefined {
    return this.supervisor.activeTurnId(threadId)
  }

  /** Hears of every daemon that has become ready, the first and each restarted one. */
  onReady(listener: () => void): void {
    this.#readyListeners.push(listener)
  }

  onCrash(listener: (report: CrashReport) => void): void {
    this.#crashListeners.push(listener)
  }

  /** Every call gets the one start, also when it has failed; only a retry makes another. */
  start(): Promise<void> {
    this.#startPromise ??= this.#run()
    return this.#startPromise
  }

  /** Joins a start that is under way, and changes nothing while all is well. */
  async retryRuntimeStart(): Promise<RuntimeHealth> {
    const isDown = !this.client.connected || this.health.current.state === 'failed'
    if (isDown && !this.#isStarting) this.#startPromise = undefined
    // A failure shows in the health that is returned.
    await this.start().catch(() => {})
    return this.health.current
  }

  /**
   * Waits until a daemon has answered its handshake and has ended the turns that its predecessor left running. That
   * includes a first start that has not begun yet, because the page loads before it.
   */
  async ready(): Promise<void> {
    while (this.health.current.state === 'starting') await this.health.nextChange()
    if (this.client.handshake && !this.#isStopping) return
    await this.#startPromise
    throw new Error('The execution runtime is not connected yet. Try again in a moment.')
  }

  /** A request that waits for the daemon to be ready. */
  async request<M extends keyof DaemonRequests>(
    method: M,
    params: DaemonRequests[M][0],
  ): Promise<DaemonRequests[M][1]> {
    await this.ready()
    return this.client.request(method, params)
  }

  /** Waits for no daemon. Without one we remove the thread's log ourselves: it holds all that was said. */
  async deleteThread(threadId: string): Promise<void> {
    try {
      await this.client.request('thread/delete', { threadId })
    } catch {
      await rm(rolloutFile(this.#options.paths.rollouts, threadId), { force: true })
    } finally {
      this.supervisor.markResumed(threadId)
    }
  }

  /** Ends the daemon. `windDown` first answers what it has asked, and ends what works for it. */
  async stop(windDown: () => Promise<void>): Promise<void> {
    this.#isStopping = true
    try {
      await windDown()
    } finally {
      // The daemon has to hear each answer before it is told to end.
      await nextRound()
      await this.supervisor.stop()
    }
  }

  async #run(): Promise<void> {
    this.#isStarting = true
    this.health.set('starting')
    try {
      await this.#options.beforeStart()
      if (this.#isStopping) return
      await this.supervisor.start()
      // A retry may find the daemon running, with only the steps after the link still to do.
      if (this.client.handshake) this.#announceReady()
    } catch (error) {
      this.#onStartFailed(error)
      throw error
    } finally {
      this.#isStarting = false
    }
  }

  #onStartFailed(error: unknown): void {
    if (!this.supervisor.isRestartDue) this.health.set('failed', errMessage(error))
  }

  async #onReady({ restart, recoversStart }: ReadyReport): Promise<void> {
    const { handshake } = this.client
    if (recoversStart) this.#startPromise = Promise.resolve()
    // After a restart that failed, requests have to wait again: for the resumes.
    if (this.health.current.state === 'failed') this.health.set('starting')
    await resumeThreads(this.client, this.supervisor)
    // One that has died meanwhile is not ready, and `#run` announces the daemon that it started itself.
    if (restart && this.client.handshake === handshake) this.#announceReady()
  }

  #announceReady(): void {
    if (this.#isStopping) return
    this.health.set('healthy')
    const { handshake } = this.client
    // A retry that joins a restart gets here a second time for the same daemon.
    if (handshake === this.#announced) return
    for (const listener of this.#readyListeners) listener()
    if (!this.#announced) this.#options.afterFirstLink()
    this.#announced = handshake
  }

  #onCrash(report: CrashReport): void {
    if (report.willRestart) this.health.set('starting', 'The execution runtime is restarting.')
    else this.health.set('failed', 'The execution runtime stopped.')
    // When it fails, the next daemon tries again before it serves anything.
    attempt('agentd.reap_failed', () =>
      new ProcessGroupRegistry(this.#options.paths.runtimeDir).reapOrphans(),
    )
    for (const listener of this.#crashListeners) listener(report)
  }
}
