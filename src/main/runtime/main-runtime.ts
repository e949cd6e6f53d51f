import { listQueuedThreadIds, reindexMemories, usageWindow } from '../db/index.ts'
import { RemoteDeletion } from '../documents/deletion/remote-deletion.ts'
import { RetentionService } from '../documents/retention/retention-service.ts'
import type { Auth, FeatureFlags } from '../ipc/procedure-context.ts'
import type { Services } from '../ipc/services.ts'
import { createSettingsAdapter, type SettingsAdapter } from '../settings/index.ts'
import { type BusyVerdict, loadUpdateClient, UpdaterService } from '../updater/index.ts'
import { appearanceFacade } from './facades/appearance-facade.ts'
import { artifactsFacade } from './facades/artifacts-facade.ts'
import { connectorsFacade } from './facades/connectors-facade.ts'
import { dataFacade } from './facades/data-facade.ts'
import { featureFlags } from './facades/feature-flags.ts'
import { localTelemetry } from './facades/local-telemetry.ts'
import { memoriesFacade } from './facades/memories-facade.ts'
import { systemFacade } from './facades/system-facade.ts'
import { updatesFacade } from './facades/updates-facade.ts'
import { attempt, logTo } from './threads/logging.ts'
import { type Capabilities, wireCapabilities } from './wiring/capabilities.ts'
import { type BootContext, type Core, wireCore } from './wiring/core.ts'
import { type Daemon, wireDaemon } from './wiring/daemon.ts'
import { type Tasks, wireTasks } from './wiring/tasks.ts'

/**
 * The hub of the main process. It builds the services in four steps, each on those before it (see `wiring/`), offers
 * them to the interface, and starts and stops them in order. Building starts no process and arms no timer, because
 * the window's first paint waits for it.
 */
export class MainRuntime {
  readonly services: Services
  readonly auth: Auth
  readonly flags: FeatureFlags
  readonly settings: SettingsAdapter
  readonly telemetry = localTelemetry
  readonly updater: UpdaterService
  readonly #core: Core
  readonly #capabilities: Capabilities
  readonly #daemon: Daemon
  readonly #tasks: Tasks
  readonly #retention: RetentionService
  readonly #remoteDeletion: RemoteDeletion
  #purgeHandler = () => {}
  #restartHandler = (_readOnly: boolean) => {}

  constructor(context: BootContext) {
    const { platform, paths, settings, appInfo } = context
    this.settings = createSettingsAdapter({ settings }, (previous, committed) => {
      if (previous.updates.ring !== committed.updates.ring) this.updater.channelChanged()
    })
    this.updater = new UpdaterService({
      loadPort: () => loadUpdateClient(platform.updates),
      isPackaged: appInfo().packaged,
      feedOverride: process.env.ORVO_UPDATE_FEED_URL || null,
      settings: () => settings.current.updates,
      busy: () => this.isBusy(),
    })

    this.#core = wireCore(context, this.settings)
    this.#capabilities = wireCapabilities(this.#core)
    this.#daemon = wireDaemon(this.#core, this.#capabilities, {
      beforeStart: () => this.#beforeStart(),
      afterFirstLink: () => this.#afterFirstLink(),
    })
    this.#tasks = wireTasks(this.#core, this.#capabilities, this.#daemon)
    this.#daemon.link.onReady(() => this.#settleCutShortWork())

    const { db, credentials, devFixtures } = this.#core
    const { artifacts, connectors } = this.#capabilities
    const { profiles } = platform
    this.#retention = new RetentionService({ db, paths, artifacts, profiles, log: logTo('retention.event') })
    this.#remoteDeletion = new RemoteDeletion(paths.root, credentials.account, connectors)
    this.auth = credentials.auth
    this.flags = featureFlags(devFixtures)
    this.services = this.#facades()
  }

  start(): Promise<void> {
    return this.#daemon.link.start()
  }

  async stop(): Promise<void> {
    const stopping = this.#daemon.link.stop(async () => {
      this.updater.stop()
      this.#tasks.scheduler.stop()
      this.#retention.stop()
      // Quitting is no answer to a card.
      this.#core.approvals.bridge.holdAllPending()
      this.#daemon.model.proxy.cancelAll()
      this.#capabilities.office.abortAll()
    })
    // Side by side: a browser may take two seconds to end, which is most of the time that a quit allows.
    await Promise.all([stopping, this.#capabilities.browsers.service.dispose()])
    await this.#capabilities.artifacts.close()
  }

  /** Who deletes the local data, for a person who wants all of it gone. */
  onPurgeRequested(purge: () => void): void {
    this.#purgeHandler = purge
  }

  /** Whether a restart now would destroy work, and which. */
  isBusy(): BusyVerdict {
    const reason = this.#workInFlight()
    return { busy: reason !== null, reason }
  }

  /** Who starts the application anew, for a person whose data cannot be used as usual. */
  onRestartRequested(restart: (readOnly: boolean) => void): void {
    this.#restartHandler = restart
  }

  #workInFlight(): string | null {
    const { db, threads, approvals } = this.#core
    const { office, browsers } = this.#capabilities
    if (threads.isAnyBusy) return 'a task is running'
    if (approvals.isAsking) return 'an approval is waiting'
    if (office.isBusy) return 'a document is being made'
    if (browsers.service.activeActionCount() > 0) return 'a browser action is running'
    // Behind a failed turn it may wait for good.
    if (listQueuedThreadIds(db).some(id => threads.statusOf(id) !== 'error')) return 'a message is queued'
    return null
  }

  async #beforeStart(): Promise<void> {
    const { db, notifier, credentials } = this.#core
    notifier.showWaitingCount()
    await credentials.importKeys()
    if (!db.readOnly) attempt('memory.reindex_failed', () => reindexMemories(db))
    void this.#capabilities.documentEngine.status()
  }

  /** What the end of the last daemon cut short goes on or is closed, whether that was a quit or a crash. */
  #settleCutShortWork(): void {
    const { db, missionLoop } = this.#core
    if (db.readOnly) return
    this.#tasks.scheduler.closeInterruptedRuns()
    missionLoop.takeUp()
  }

  #afterFirstLink(): void {
    const { db } = this.#core
    if (!db.readOnly) {
      this.#tasks.scheduler.start()
      attempt('retention.start_failed', () => this.#retention.start())
    }
    void this.#remoteDeletion.retry()
  }

  #facades(): Services {
    const {
      db,
      readOnlyReason,
      platform,
      paths,
      settings,
      appInfo,
      devFixtures,
      credentials,
      threads,
      approvals,
    } = this.#core
    const { artifacts, documentEngine, browsers, connectors } = this.#capabilities
    const { link, model } = this.#daemon
    const { dialogs } = platform
    return {
      ...credentials.services(model.client),
      ...this.#tasks.facades,
      system: systemFacade({
        appInfo,
        link,
        documentEngine,
        dialogs,
        devFixtures,
        settings,
        db,
        readOnlyReason,
        restart: readOnly => this.#restartHandler(readOnly),
      }),
      approvals: approvals.service,
      artifacts: artifactsFacade({ db, artifacts, platform, devFixtures }),
      browser: browsers.facade,
      connectors: connectorsFacade(connectors, platform.outside),
      memories: memoriesFacade(db),
      appearance: appearanceFacade(this.settings),
      updates: updatesFacade(this.updater),
      data: dataFacade({
        db,
        paths,
        settings,
        version: appInfo().version,
        threads,
        dialogs,
        remoteDeletion: this.#remoteDeletion,
        purge: () => this.#purgeHandler(),
      }),
      usage: { window: async ({ from, to }) => usageWindow(db, from, to) },
    }
  }
}
