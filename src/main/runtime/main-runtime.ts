import type { Platform } from '../../platform/contract.ts'
import type { AppInfo, RuntimeHealth } from '../../shared/application.ts'
import type { Services } from '../../shared/services.ts'
import { DesktopNotifier } from '../agent/desktop-notifier.ts'
import type { BrowserService } from '../browser/index.ts'
import { anyConnectorConnected, lazyConnectors } from '../connectors/index.ts'
import {
  type DbHandle,
  type EntityStores,
  listQueuedThreadIds,
  reindexMemories,
  tasksOfThreads,
  usageWindow,
} from '../db/index.ts'
import { ArtifactStore } from '../documents/artifacts/artifact-store.ts'
import { RemoteDeletion } from '../documents/deletion/remote-deletion.ts'
import { RetentionService } from '../documents/retention/retention-service.ts'
import { createServicesStub } from '../ipc/defaults/default-services.ts'
import type { Auth, FeatureFlags } from '../ipc/procedure-context.ts'
import type { PathResolver } from '../paths/index.ts'
import { createSettingsAdapter, type SettingsAdapter, type SettingsStore } from '../settings/index.ts'
import { type BusyVerdict, loadUpdateClient, UpdaterService } from '../updater/index.ts'
import type { WindowRegistry } from '../windows/index.ts'
import { Approvals } from './approvals/approvals.ts'
import { taskBrowsers } from './browser/task-browsers.ts'
import { DaemonLink } from './daemon/daemon-link.ts'
import { hostHandlers } from './daemon/host-handlers.ts'
import { IsolatedTasks } from './delegation/isolated-tasks.ts'
import { ExecutionStreams } from './events/execution-streams.ts'
import { bindNotifications } from './events/notifications.ts'
import { TaskEvents } from './events/task-events.ts'
import { Transcripts } from './events/transcripts.ts'
import { appearanceFacade } from './facades/appearance-facade.ts'
import { artifactsFacade } from './facades/artifacts-facade.ts'
import { connectorsFacade } from './facades/connectors-facade.ts'
import { conversationsFacade } from './facades/conversations-facade.ts'
import { dataFacade } from './facades/data-facade.ts'
import { DocumentEngine } from './facades/document-engine.ts'
import { featureFlags } from './facades/feature-flags.ts'
import { localTelemetry } from './facades/local-telemetry.ts'
import { memoriesFacade } from './facades/memories-facade.ts'
import { savedTasksFacade } from './facades/saved-tasks-facade.ts'
import { systemFacade } from './facades/system-facade.ts'
import { threadsFacade } from './facades/threads-facade.ts'
import { updatesFacade } from './facades/updates-facade.ts'
import { attempt, logTo } from './logging.ts'
import { bindMissions } from './missions/bind-missions.ts'
import { MissionLoop } from './missions/mission-loop.ts'
import { Credentials } from './model/credentials.ts'
import { ModelAccess } from './model/model-access.ts'
import { bindSavedRuns } from './saved-tasks/bind-saved-runs.ts'
import { SavedTaskScheduler } from './saved-tasks/scheduler.ts'
import { MessageSender } from './sending/message-sender.ts'
import { ensureLocalEntities } from './tasks/local-entities.ts'
import { probeConnectors, type Surroundings } from './tasks/surroundings.ts'
import { taskArtifacts } from './tasks/task-artifacts.ts'
import { ThreadRegistry } from './tasks/thread-registry.ts'
import { connectorTool } from './tools/connector-tool.ts'
import { coordinationTools } from './tools/coordination/coordination-tools.ts'
import { ToolDispatcher } from './tools/dispatcher.ts'
import { memoryCommitTool } from './tools/memory-commit.ts'

export interface MainRuntimeOptions {
  platform: Pick<
    Platform,
    'dialogs' | 'notices' | 'outside' | 'power' | 'profiles' | 'secrets' | 'updates' | 'utility'
  >
  paths: PathResolver
  /** Both are only read from when they could not be opened otherwise. */
  db: EntityStores
  settings: SettingsStore
  windowRegistry: WindowRegistry
  /** The daemon's built entry. */
  agentdModule: string
  /** Read at every call: the engine's version is known only once one has run. */
  appInfo: () => AppInfo
}

/**
 * The hub of the main process. It builds every service and wires them to each other, and does no work of its own.
 * Building starts no process and arms no timer: the window's first paint waits for it.
 */
export class MainRuntime {
  readonly services: Services
  readonly auth: Auth
  readonly flags: FeatureFlags
  readonly settings: SettingsAdapter
  readonly telemetry = localTelemetry
  readonly updater: UpdaterService
  readonly #db: DbHandle
  readonly #threads: ThreadRegistry
  readonly #approvals: Approvals
  readonly #model: ModelAccess
  readonly #link: DaemonLink
  readonly #browser: BrowserService
  readonly #retention: RetentionService
  readonly #scheduler: SavedTaskScheduler
  #purge = () => {}

  constructor({
    platform,
    paths,
    db: stores,
    settings,
    windowRegistry,
    agentdModule,
    appInfo,
  }: MainRuntimeOptions) {
    const db = stores.app
    const { packaged, version } = appInfo()
    const devFixtures = !packaged && process.env.ORVO_DEV_FIXTURES === '1'
    if (!db.readOnly) ensureLocalEntities(stores, paths.workspace)

    this.settings = createSettingsAdapter({ settings }, (previous, committed) => {
      if (previous.updates.ring !== committed.updates.ring) this.updater.channelChanged()
    })
    this.updater = new UpdaterService({
      loadPort: () => loadUpdateClient(platform.updates),
      isPackaged: packaged,
      feedOverride: process.env.ORVO_UPDATE_FEED_URL || null,
      settings: () => settings.current.updates,
      busy: () => this.isBusy(),
    })
    const credentials = new Credentials({ folder: paths.root, secrets: platform.secrets, env: process.env })
    const { account } = credentials
    const connectors = lazyConnectors({ folder: paths.root, secrets: platform.secrets, account, devFixtures })
    const remoteDeletion = new RemoteDeletion(paths.root, account, connectors)
    const artifacts = new ArtifactStore(paths.artifacts, paths.artifactReveals)
    const retention = new RetentionService({ db, paths, log: logTo('retention.event') })
    const documentEngine = new DocumentEngine(async () => ({ available: true, missing: [] }))
    const notifier = new DesktopNotifier({
      notices: platform.notices,
      window: () => windowRegistry.main,
      preferences: () => settings.current.notifications,
    })

    const threads = new ThreadRegistry(tasksOfThreads(db))
    const { taskOf } = threads
    const files = taskArtifacts(artifacts, taskOf)
    const events = new TaskEvents()
    const streams = new ExecutionStreams(taskOf)
    const approvals = new Approvals({ db, notifier, taskOf, events, log: logTo('approval.event') })
    const missions = new MissionLoop({ db, taskOf, events, streams, log: logTo('mission.event') })
    bindMissions(missions, events, platform.power)
    const isolatedTasks = new IsolatedTasks({ db, threads }, paths.managedWorktrees)
    const browsers = taskBrowsers({
      db,
      platform,
      windowRegistry,
      approvals: approvals.bridge,
      artifacts,
      threads,
    })
    const tools = new ToolDispatcher({
      db,
      taskOf,
      handlers: {
        browser: browsers.tool,
        connector: connectorTool({ db, connectors, approvals: approvals.bridge }),
        memory_commit: memoryCommitTool(db),
      },
    })

    const link: DaemonLink = new DaemonLink({
      utility: platform.utility,
      agentdModule,
      paths,
      version,
      devFixtures,
      readOnly: db.readOnly,
      threadIds: () => threads.ids(),
      handlers: hostHandlers({
        db,
        approvals: approvals.bridge,
        served: {
          'model/request': request => model.proxy.handleModelRequest(request),
          'artifact/create': files.create,
          'browser/requestTakeover': browsers.requestTakeover,
          'item/tool/call': call => tools.handleDynamicTool(call),
        },
      }),
      async beforeStart() {
        notifier.showWaitingCount()
        await credentials.importKeys()
        if (!db.readOnly) attempt('memory.reindex_failed', () => reindexMemories(db))
        void documentEngine.status()
      },
      afterFirstLink() {
        void remoteDeletion.retry()
        if (db.readOnly) return
        missions.start()
        scheduler.start()
        attempt('retention.start_failed', () => retention.start())
      },
    })
    const model = new ModelAccess({
      db,
      credentials: credentials.forModel,
      notifier: link.client,
      resolveBody: files.resolveBody,
      streams,
      events,
      env: process.env,
      missionBudget: threadId => missions.budgetForThread(threadId),
      onMissionSpendRefused: threadId => missions.noteSpendRefused(threadId),
    })

    const surroundings = async (): Promise<Surroundings> => ({
      settings: this.settings.get(),
      paths,
      canRenderDocuments: documentEngine.snapshot().available,
      anyConnectorConnected: await probeConnectors(anyConnectorConnected(connectors)),
    })
    const core = { db, link, threads, events, streams, approvals, model, surroundings }
    bindNotifications({ ...core, notifier })
    const transcripts = new Transcripts(core)
    const sender = new MessageSender({
      ...core,
      checkAttachments: files.checkAttachments,
      checkWorkspace: cwd => isolatedTasks.assertWorkspacePresent(cwd),
    })
    const conversations = conversationsFacade({
      ...core,
      transcripts,
      tools,
      dialogs: platform.dialogs,
      defaultWorkspace: paths.workspace,
      afterRemoval: [browsers.clearSessions, files.release],
      missionOf: conversationId => missions.snapshot(conversationId),
      beforeRemoval: [({ conversationId }) => isolatedTasks.discardWorktree(conversationId)],
    })
    const threadsService = threadsFacade({ ...core, sender, transcripts })
    const tasks = { db, conversations, defaultWorkspace: paths.workspace }
    const fixtureRepository = devFixtures ? process.env.ORVO_E2E_WORKTREE_REPO : undefined
    tools.serve(coordinationTools({ ...tasks, threads, sender, isolatedTasks, fixtureRepository }))
    const scheduler = new SavedTaskScheduler({
      ...tasks,
      threads: threadsService,
      power: platform.power,
      log: logTo('saved_task.event'),
    })
    bindSavedRuns(db, events)

    const defaults = createServicesStub()
    this.services = {
      ...defaults,
      ...credentials.services(model.client),
      system: systemFacade({ appInfo, link, documentEngine, dialogs: platform.dialogs, devFixtures }),
      conversations,
      threads: threadsService,
      savedTasks: savedTasksFacade({ ...tasks, scheduler }),
      approvals: approvals.service,
      browser: browsers.facade,
      connectors: connectorsFacade(connectors, platform.outside),
      memories: memoriesFacade(db),
      appearance: appearanceFacade(this.settings),
      updates: updatesFacade(this.updater),
      artifacts: artifactsFacade({ db, artifacts, platform, devFixtures }),
      data: dataFacade({
        db,
        paths,
        settings,
        version,
        threads,
        dialogs: platform.dialogs,
        remoteDeletion,
        purge: () => this.#purge(),
      }),
      usage: { window: async ({ from, to }) => usageWindow(db, from, to) },
    }
    this.auth = credentials.auth
    this.flags = featureFlags(devFixtures)
    this.#db = db
    this.#threads = threads
    this.#approvals = approvals
    this.#model = model
    this.#link = link
    this.#browser = browsers.service
    this.#retention = retention
    this.#scheduler = scheduler

    // Last, so that everybody who listens hears of the cards that earlier runs left waiting.
    if (!db.readOnly) approvals.restore(threads.ids())
  }

  start(): Promise<void> {
    return this.#link.start()
  }

  retryRuntimeStart(): Promise<RuntimeHealth> {
    return this.#link.retry()
  }

  stop(): Promise<void> {
    return this.#link.stop(async () => {
      this.updater.stop()
      this.#retention.stop()
      this.#scheduler.stop()
      this.#approvals.bridge.holdAllPending()
      this.#model.proxy.cancelAll()
      await this.#browser.dispose()
    })
  }

  /** Who deletes the local data, for a person who wants all of it gone. */
  onPurgeRequested(purge: () => void): void {
    this.#purge = purge
  }

  /** Whether a restart now would destroy work, and which. */
  isBusy(): BusyVerdict {
    const reason = this.#workInFlight()
    return { busy: reason !== null, reason }
  }

  #workInFlight(): string | null {
    if (this.#threads.isAnyBusy) return 'a task is running'
    if (this.#approvals.isAsking) return 'an approval is waiting'
    if (this.#browser.activeActionCount() > 0) return 'a browser action is running'
    if (listQueuedThreadIds(this.#db).length > 0) return 'a message is queued'
    return null
  }
}
