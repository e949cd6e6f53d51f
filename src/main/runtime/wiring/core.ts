/*
 * Builds the shared state of the runtime in the order in which its parts need each other:
 * credentials and notifier, the thread registry, events and streams, then approvals, and last the
 * Mission loop, which asks the registry and the approvals about a thread. The result also carries
 * the boot context on to the later wiring steps. With a read-only database, the local entities and
 * the approval contexts are left alone.
 */
import type { Platform } from '../../../platform/contract.ts'
import type { AppInfo } from '../../../shared/application.ts'
import { DesktopNotifier } from '../../agent/desktop-notifier.ts'
import { type EntityStores, markedThreads, setThreadMarks, tasksOfThreads } from '../../db/index.ts'
import type { PathResolver } from '../../paths/index.ts'
import type { SettingsAdapter, SettingsStore } from '../../settings/index.ts'
import type { WindowRegistry } from '../../windows/index.ts'
import { Approvals } from '../approvals/approvals.ts'
import { bindMissions } from '../missions/bind-missions.ts'
import { MissionLoop } from '../missions/mission-loop.ts'
import { Credentials } from '../model/credentials.ts'
import { ensureLocalEntities } from '../tasks/local-entities.ts'
import { ExecutionStreams } from '../threads/execution-streams.ts'
import { attempt, logTo } from '../threads/logging.ts'
import { TaskEvents } from '../threads/task-events.ts'
import { ThreadRegistry } from '../threads/thread-registry.ts'

/** What the boot has brought up before the runtime. */
export interface BootContext {
  platform: Pick<
    Platform,
    'dialogs' | 'notices' | 'outside' | 'power' | 'profiles' | 'secrets' | 'updates' | 'utility'
  >
  paths: PathResolver
  /** Read-only when they could not be opened for writing; the reason is a sentence for the person. */
  db: EntityStores & { readOnlyReason?: string }
  settings: SettingsStore
  windowRegistry: WindowRegistry
  /** The daemon's built entry. */
  agentdModule: string
  /** Read at every call: the engine's version is known only once one has run. */
  appInfo: () => AppInfo
}

export type Core = ReturnType<typeof wireCore>

/** What all the rest stands on: the person's credentials, the known threads, their events, cards and Missions. */
export function wireCore(context: BootContext, settingsView: SettingsAdapter) {
  const { platform, paths, settings, windowRegistry, appInfo } = context
  const db = context.db.app
  if (!db.readOnly) ensureLocalEntities(context.db, paths.workspace)

  // Both conditions count: a packaged app ignores the variable, and an unpackaged one needs
  // exactly `1`.
  const devFixtures = !appInfo().packaged && process.env.ORVO_DEV_FIXTURES === '1'
  const credentials = new Credentials({ folder: paths.root, secrets: platform.secrets, env: process.env })
  const notifier = new DesktopNotifier({
    notices: platform.notices,
    // Looked up at each call, as the settings below are, so that the notifier does not hold on to
    // the window or the preferences of the start.
    window: () => windowRegistry.main,
    preferences: () => settings.current.notifications,
  })
  // The registry starts from the stored tasks and marks, and hands changed marks back through this
  // callback to be stored.
  const threads = new ThreadRegistry(tasksOfThreads(db), markedThreads(db), (threadId, marks) =>
    attempt('thread.marks_failed', () => setThreadMarks(db, threadId, marks), { threadId }),
  )
  const { conversationForThread } = threads
  const events = new TaskEvents()
  const streams = new ExecutionStreams(conversationForThread)
  const approvals = new Approvals({
    db,
    notifier,
    conversationForThread,
    isStopping: threads.isStopping,
    events,
    log: logTo('approval.event'),
  })
  // Comes before the Mission loop is made and bound, because the loop asks the approvals for open
  // cards.
  if (!db.readOnly) approvals.hydrateApprovalContexts()
  const missionLoop = new MissionLoop({
    db,
    conversationForThread,
    isBusy: threadId => threads.isBusy(threadId),
    hasFailed: threadId => threads.statusOf(threadId) === 'error',
    awaitsHandBack: threadId => threads.marksOf(threadId).awaitsHandBack,
    hasOpenCards: threadId => approvals.hasOpenCards(threadId),
    events,
    streams,
    log: logTo('mission.event'),
  })
  // Only now are the events and the power state connected, when all that the loop asks about
  // exists.
  bindMissions(missionLoop, events, platform.power)

  // The order matters: `db` replaces the stores of the context with their `app` handle.
  // `readOnlyReason` sits on those stores, so it is lifted out here; otherwise the later steps
  // could not reach it.
  return {
    ...context,
    db,
    readOnlyReason: context.db.readOnlyReason,
    settingsView,
    devFixtures,
    credentials,
    notifier,
    threads,
    events,
    streams,
    approvals,
    missionLoop,
  }
}
