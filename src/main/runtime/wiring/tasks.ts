/*
 * Puts sending, delegation, saved tasks and the facades together, on top of the core, the
 * capabilities and the daemon link. Most parts take the same `shared` set, so they work on one
 * registry, one event source and one link. The sender comes first, then the facades that use it,
 * and then the coordination tools and the scheduler, which start tasks through the conversations
 * facade. The scheduler is handed back along with the facades.
 */
import { anyConnectorConnected } from '../../connectors/index.ts'
import { IsolatedTasks } from '../delegation/isolated-tasks.ts'
import { stopSpecialistsWithTheirLeader } from '../delegation/stop-specialists.ts'
import { conversationsFacade } from '../facades/conversations-facade.ts'
import { savedTasksFacade } from '../facades/saved-tasks-facade.ts'
import { threadsFacade } from '../facades/threads-facade.ts'
import { bindSavedRuns, closeSavedRunOfDeletedTask } from '../saved-tasks/bind-saved-runs.ts'
import { SavedTaskScheduler } from '../saved-tasks/scheduler.ts'
import { continueAfterHandBack } from '../sending/hand-back.ts'
import { MessageSender } from '../sending/message-sender.ts'
import { assertNotReplaced } from '../tasks/workspace-folder.ts'
import { type HostState, probeConnectors } from '../threads/host-state.ts'
import { logTo } from '../threads/logging.ts'
import { coordinationTools } from '../tools/coordination/coordination-tools.ts'
import { Transcripts } from '../transcripts/transcripts.ts'
import type { Capabilities } from './capabilities.ts'
import type { Core } from './core.ts'
import type { Daemon } from './daemon.ts'

export type Tasks = ReturnType<typeof wireTasks>

/** Tasks and their messages, and the two that start them in the person's place: other tasks, and the scheduler. */
export function wireTasks(core: Core, capabilities: Capabilities, { link, model }: Daemon) {
  const {
    db,
    platform,
    paths,
    notifier,
    settingsView,
    devFixtures,
    threads,
    events,
    streams,
    approvals,
    missionLoop,
  } = core
  const { files, documentEngine, browsers, connectors, tools } = capabilities

  // A function, not a value: settings, the document engine and the connected services can change
  // while the app runs, so each call reads them anew.
  const hostState = async (): Promise<HostState> => ({
    settings: settingsView.get(),
    paths,
    canRenderDocuments: documentEngine.snapshot().available,
    anyConnectorConnected: await probeConnectors(anyConnectorConnected(connectors)),
  })
  // Needs `hostState` as well, since reading a transcript may restore a thread whose log has lost
  // messages.
  const transcripts = new Transcripts({ db, link, threads, hostState })
  const isolatedTasks = new IsolatedTasks({ db, threads }, paths.managedWorktrees)
  const shared = { db, link, model, threads, events, streams, approvals, hostState, transcripts }
  const sender = new MessageSender({
    ...shared,
    defaultWorkspace: paths.workspace,
    checkAttachments: files.checkAttachments,
    async checkWorkspace(cwd) {
      // That of the tasks without a folder lies in the data folder, which may itself be behind a link.
      if (cwd !== paths.workspace) await assertNotReplaced(cwd)
      // Runs for the default workspace, too; only the check for a replaced folder is skipped
      // there. Either check stops the caller by throwing.
      await isolatedTasks.assertWorkspacePresent(cwd)
    },
  })
  stopSpecialistsWithTheirLeader({ db, events, sender })
  continueAfterHandBack({ ...shared, sender })
  const threadService = threadsFacade({
    ...shared,
    sender,
    // Read at each call, so a changed setting counts without a restart.
    attendedByDefault: () => settingsView.get().agent.attendedByDefault,
  })
  // Removal has two stages: the worktree and the saved run are dealt with before it, while browser
  // sessions, files and abandoned integrations follow after it.
  const conversations = conversationsFacade({
    ...shared,
    sender,
    declareTools: (threadId, names) => tools.declare(threadId, names),
    dialogs: platform.dialogs,
    defaultWorkspace: paths.workspace,
    missionOf: conversationId => missionLoop.snapshot(conversationId),
    beforeRemoval: [
      ({ conversationId }) => isolatedTasks.discardWorktree(conversationId),
      closeSavedRunOfDeletedTask(db),
    ],
    afterRemoval: [browsers.clearSessions, files.release, () => isolatedTasks.removeAbandonedIntegrations()],
  })

  const tasks = { db, conversations, defaultWorkspace: paths.workspace }
  // Without the development fixtures the variable has no effect, even when it is set.
  const fixtureRepository = devFixtures ? process.env.ORVO_E2E_WORKTREE_REPO : undefined
  const coordination = { ...tasks, link, threads, approvals, sender, isolatedTasks }
  // Adds to the dispatcher that `wireCapabilities` made. These tools could not be given to it
  // there, because they need the sender and the conversations, which are themselves built on the
  // capabilities.
  tools.serve(coordinationTools({ ...coordination, fixtureRepository }))
  // Here `threads` is the facade, while the coordination tools above and `bindSavedRuns` below get
  // the registry under the same name.
  const scheduler = new SavedTaskScheduler({
    ...tasks,
    threads: threadService,
    power: platform.power,
    onNotStarted: (title, reason) => notifier.runNotStarted(title, reason),
    log: logTo('saved_task.event'),
  })
  bindSavedRuns(db, events, threads)

  return {
    scheduler,
    facades: {
      conversations,
      threads: threadService,
      savedTasks: savedTasksFacade({ ...tasks, scheduler }),
    },
  }
}
