import { appendFile } from 'node:fs/promises'
import { setImmediate as nextRound } from 'node:timers/promises'
import { TRPCError } from '@trpc/server'
import { ProcessGroupRegistry } from '../../node/process-groups.ts'
import type { Notices, Secrets, Updates, Utilities, Window } from '../../platform/contract.ts'
import type { AppInfo, RuntimeHealth } from '../../shared/application.ts'
import { BRAND } from '../../shared/brand.ts'
import { errMessage } from '../../shared/err-message.ts'
import type { Services } from '../../shared/services.ts'
import { AgentdClient, type AgentLog } from '../agent/agentd-client.ts'
import { buildAgentdEnv } from '../agent/agentd-environment.ts'
import { type CrashReport, type ReadyReport, UtilityAgentdSupervisor } from '../agent/agentd-supervisor.ts'
import { DesktopNotifier } from '../agent/desktop-notifier.ts'
import { type DbHandle, type EntityStores, listQueuedThreadIds, tasksOfThreads } from '../db/index.ts'
import { RemoteDeletion } from '../documents/deletion/remote-deletion.ts'
import { createServicesStub } from '../ipc/defaults/default-services.ts'
import type { Auth } from '../ipc/procedure-context.ts'
import { createLogger } from '../log/index.ts'
import type { PathResolver } from '../paths/index.ts'
import { createSettingsAdapter, type SettingsAdapter, type SettingsStore } from '../settings/index.ts'
import { type BusyVerdict, loadUpdateClient, UpdaterService } from '../updater/index.ts'
import { Approvals } from './approvals/approvals.ts'
import { hostHandlers } from './daemon/host-handlers.ts'
import { resumeThreads } from './daemon/resume-threads.ts'
import { RuntimeHealthState } from './daemon/runtime-health.ts'
import { appearanceService } from './facades/appearance-service.ts'
import { localTelemetry } from './facades/local-telemetry.ts'
import { Credentials } from './model/credentials.ts'
import { ModelAccess } from './model/model-access.ts'

export interface MainRuntimeOptions {
  paths: PathResolver
  /** Both are only read from when they could not be opened otherwise. */
  db: EntityStores
  settings: SettingsStore
  secrets: Secrets
  updates: Updates
  utility: Utilities
  notices: Notices
  /** The main window, once there is one. */
  window: () => Window | undefined
  /** The daemon's built entry. */
  agentdModule: string
  /** Read at every call: the engine's version is known only once one has run. */
  appInfo: () => AppInfo
}

const log = createLogger('runtime')

/** The hub of the main process: it keeps the daemon, and offers the services that the interface calls. */
export class MainRuntime {
  readonly services: Services
  readonly auth: Auth
  readonly settings: SettingsAdapter
  readonly telemetry = localTelemetry
  readonly updater: UpdaterService
  readonly #db: DbHandle
  readonly #processGroups: ProcessGroupRegistry
  readonly #health = new RuntimeHealthState()
  /** The task of every known thread. */
  readonly #threadToConversation: Map<string, string>
  readonly #notifier: DesktopNotifier
  readonly #approvals: Approvals
  readonly #credentials: Credentials
  readonly #remoteDeletion: RemoteDeletion
  readonly #client: AgentdClient
  readonly #model: ModelAccess
  readonly #supervisor: UtilityAgentdSupervisor
  #started: Promise<void> | undefined
  #purge = () => {}

  constructor(options: MainRuntimeOptions) {
    const { paths, db, settings, secrets, updates, utility, notices, window, agentdModule, appInfo } = options
    this.settings = createSettingsAdapter({ settings }, (previous, committed) => {
      if (previous.updates.ring !== committed.updates.ring) this.updater.channelChanged()
    })
    this.updater = new UpdaterService({
      loadPort: () => loadUpdateClient(updates),
      isPackaged: appInfo().packaged,
      feedOverride: process.env.ORVO_UPDATE_FEED_URL || null,
      settings: () => settings.current.updates,
      busy: () => this.isBusy(),
    })
    this.#db = db.app
    this.#processGroups = new ProcessGroupRegistry(paths.runtimeDir)
    this.#threadToConversation = tasksOfThreads(db.app)
    this.#notifier = new DesktopNotifier({
      notices,
      window,
      preferences: () => settings.current.notifications,
    })
    this.#approvals = new Approvals({
      db: db.app,
      notifier: this.#notifier,
      taskOf: threadId => this.#threadToConversation.get(threadId),
      log: logTo('approval.event'),
    })
    this.#credentials = new Credentials({ folder: paths.root, secrets, env: process.env })
    this.auth = this.#credentials.auth
    this.#remoteDeletion = new RemoteDeletion(paths.root, this.#credentials.account)
    this.#client = new AgentdClient({
      handlers: hostHandlers({
        db: db.app,
        approvals: this.#approvals.bridge,
        requestModel: request => this.#model.proxy.handleModelRequest(request),
      }),
      // Only what is served: the daemon asks for nothing that was not declared.
      capabilities: {
        dynamicTools: false,
        // Nothing may run on an answer that cannot be written down, the guardian's included.
        approvals: db.app.readOnly ? 'none' : 'client',
        guardian: !db.app.readOnly,
        fileWatch: false,
        modelProxy: true,
      },
      clientInfo: { name: BRAND.name, version: appInfo().version },
      log: logTo('agentd.rpc'),
    })
    this.#model = new ModelAccess({
      db: db.app,
      credentials: this.#credentials.forModel,
      notifier: this.#client,
      env: process.env,
      logTo,
    })
    this.#supervisor = new UtilityAgentdSupervisor({
      utility,
      modulePath: agentdModule,
      client: this.#client,
      cwd: paths.workspace,
      env: buildAgentdEnv(process.env, {
        ORVO_ROLLOUTS_DIR: paths.rollouts,
        ORVO_RUNTIME_STATE_DIR: paths.runtimeDir,
        ORVO_JOURNAL_DIR: paths.changeJournal,
      }),
      onStderr: text => {
        // The daemon must not suffer for a line that cannot be kept.
        appendFile(paths.agentdLog, text).catch(() => {})
      },
      log: logTo('agentd.supervisor'),
      onCrash: report => this.#onCrash(report),
      onRestartFailed: error => this.#health.set('failed', errMessage(error)),
      onReady: report => this.#onReady(report),
    })
    this.#client.on('turn/started', ({ turn }) => this.#supervisor.noteTurnStarted(turn.threadId, turn.id))
    this.#client.on('turn/completed', ({ turn }) => {
      this.#supervisor.noteTurnEnded(turn.threadId)
      this.#model.endTurn(turn.id)
      this.#approvals.endTurn(turn)
    })
    if (!db.app.readOnly) this.#approvals.restore(this.#threadToConversation.keys())
    const defaults = createServicesStub()
    this.services = {
      ...defaults,
      ...this.#credentials.services(this.#model.client),
      system: {
        ...defaults.system,
        info: async () => appInfo(),
        runtimeHealth: async () => this.#health.current,
        onRuntimeHealth: listener => this.#health.onChange(listener),
        retryRuntime: () => this.retryRuntimeStart(),
      },
      approvals: this.#approvals.service,
      appearance: appearanceService(this.settings),
      updates: {
        state: async () => this.updater.state(),
        check: () => this.updater.check(),
        installNow: () => this.updater.installNow(),
        onState: listener => this.updater.watch(listener),
      },
      data: {
        ...defaults.data,
        purgeAll: async () => {
          if (this.#isTaskRunning) {
            const message = 'A task is running. Stop it first, then delete everything.'
            throw new TRPCError({ code: 'CONFLICT', message })
          }
          const remoteDeleted = await this.#remoteDeletion.request()
          log.info('data.purge_started', { remoteDeleted })
          // The page hears the answer before it is gone.
          setTimeout(() => this.#purge(), 0)
          return { started: true, remoteDeleted }
        },
        pendingRemoteDeletion: () => this.#remoteDeletion.pending(),
      },
    }
  }

  /** Every call gets the one start, also when it has failed; only a retry makes another. */
  start(): Promise<void> {
    this.#started ??= this.#run()
    return this.#started
  }

  /** Who deletes the local data, for a person who wants all of it gone. */
  onPurgeRequested(purge: () => void): void {
    this.#purge = purge
  }

  async retryRuntimeStart(): Promise<RuntimeHealth> {
    if (!this.#client.connected) {
      this.#started = undefined
      // The health tells the failure.
      await this.start().catch(() => {})
    }
    return this.#health.current
  }

  /** Whether a restart now would destroy work, and which. */
  isBusy(): BusyVerdict {
    const reason = this.#workInFlight()
    return { busy: reason !== null, reason }
  }

  async stop(): Promise<void> {
    this.updater.stop()
    this.#approvals.bridge.holdAllPending()
    this.#model.proxy.cancelAll()
    // The daemon has to hear each answer before it is told to end.
    await nextRound()
    await this.#supervisor.stop()
  }

  get #isTaskRunning(): boolean {
    return [...this.#threadToConversation.keys()].some(id => this.#supervisor.activeTurnId(id))
  }

  #workInFlight(): string | null {
    if (this.#isTaskRunning) return 'a task is running'
    if (this.#approvals.isAsking) return 'an approval is waiting'
    if (listQueuedThreadIds(this.#db).length > 0) return 'a message is queued'
    return null
  }

  async #run(): Promise<void> {
    this.#health.set('starting')
    this.#notifier.showWaitingCount()
    try {
      await this.#credentials.importKeys()
      await this.#supervisor.start()
      this.#health.set('healthy')
      void this.#remoteDeletion.retry()
    } catch (error) {
      this.#health.set('failed', errMessage(error))
      throw error
    }
  }

  async #onReady({ recoversStart }: ReadyReport): Promise<void> {
    this.#health.set('healthy')
    if (recoversStart) this.#started = Promise.resolve()
    await resumeThreads(this.#client, this.#supervisor, this.#threadToConversation.keys())
  }

  #onCrash({ willRestart, interrupted }: CrashReport): void {
    if (willRestart) this.#health.set('starting', 'The execution runtime is restarting.')
    else this.#health.set('failed', 'The execution runtime stopped.')
    try {
      this.#processGroups.reapOrphans()
    } catch (error) {
      // The next daemon tries again before it serves anything.
      log.error('agentd.reap_failed', error)
    }
    for (const { threadId } of interrupted) {
      this.#model.proxy.cancelThread(threadId)
      this.#approvals.bridge.holdThreadPending(threadId, 'crash')
    }
  }
}

/** The services' records as log lines: what they hold is one text, so that all of it is cleaned. */
function logTo(event: string): AgentLog {
  return record => log.info(event, { detail: JSON.stringify(record) })
}
