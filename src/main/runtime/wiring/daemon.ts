/*
 * Ties the daemon to the main process in both directions. Requests from the daemon go to the model
 * proxy, the files, the browsers or the tool dispatcher; notifications go to the threads, streams
 * and approvals. The other way, the daemon hears of waiting approvals and of the setting for file
 * edits. The link and the model access need each other, which decides how they are built.
 */
import type { IpcSettings } from '../../../shared/settings/settings.ts'
import { getThread } from '../../db/index.ts'
import { DaemonLink, type DaemonLinkOptions } from '../daemon/daemon-link.ts'
import { hostHandlers } from '../daemon/host-handlers.ts'
import { ModelAccess } from '../model/model-access.ts'
import { bindNotifications } from '../notifications/daemon-notifications.ts'
import type { Capabilities } from './capabilities.ts'
import type { Core } from './core.ts'

export type Daemon = ReturnType<typeof wireDaemon>

/** The link to the daemon, with an answer to each of its requests and a listener for each of its notifications. */
export function wireDaemon(
  core: Core,
  { files, browsers, tools }: Capabilities,
  startSteps: Pick<DaemonLinkOptions, 'beforeStart' | 'afterFirstLink'>,
) {
  const { db, platform, paths, agentdModule, appInfo, devFixtures, settingsView } = core
  const { credentials, notifier, threads, events, streams, approvals, missionLoop } = core

  // The type is written out because `link` and `model` refer to each other, and inference would go
  // in a circle. The handler for `model/request` reads `model` only when it is called; a request
  // handled before `model` is assigned would throw.
  const link: DaemonLink = new DaemonLink({
    ...startSteps,
    utility: platform.utility,
    agentdModule,
    paths,
    version: appInfo().version,
    devFixtures,
    readOnly: db.readOnly,
    handlers: hostHandlers({
      db,
      approvalBridge: approvals.bridge,
      served: {
        'model/request': request => model.proxy.handleModelRequest(request),
        'artifact/create': files.create,
        'browser/requestTakeover': browsers.requestTakeover,
        'item/tool/call': call => tools.handleDynamicTool(call),
      },
    }),
  })
  const model = new ModelAccess({
    db,
    credentials: credentials.forModel,
    notifier: link.client,
    streams,
    events,
    env: process.env,
    resolveBody: files.resolveBody,
    missionBudget: threadId => missionLoop.budgetForThread(threadId),
    onMissionSpendRefused: threadId => missionLoop.noteSpendRefused(threadId),
    isStopping: threads.isStopping,
    // A person may attend the thread and it still counts as unattended while it works for a
    // Mission. A thread without a record is judged by the Mission alone.
    isUnattended: threadId =>
      getThread(db, threadId)?.attended === false || missionLoop.isWorkingForMission(threadId),
  })
  bindNotifications({ db, link, threads, streams, events, approvals, model, notifier })
  events.on('approvalWaiting', waiting => link.client.notifyServer('approval/waiting', waiting))
  const tellFileEdits = ({ agent }: IpcSettings) =>
    link.client.notifyServer('settings/fileEdits', { fileEdits: agent.fileEdits })
  // Both lines are needed: the first tells a daemon that has become ready the setting as it
  // stands, the second passes on later changes.
  link.onReady(() => tellFileEdits(settingsView.get()))
  settingsView.onChange(tellFileEdits)
  // Lets a harness that has attached a debugger crash the daemon.
  if (devFixtures) Object.assign(globalThis, { ostrelAgentd: link.supervisor })
  return { link, model }
}
