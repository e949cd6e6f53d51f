/*
 * Builds the tools that run in the main process, and the stores and services behind them, on top
 * of the core. One artifact store is shared by the office tools, the browsers and the task files.
 * The dispatcher gets the handlers that can be made at this stage; those for coordination join it
 * in `wireTasks`. Two events tie the parts to a thread's life: its stop and its removal.
 */
import { lazyConnectors } from '../../connectors/index.ts'
import { ArtifactStore } from '../../documents/artifacts/artifact-store.ts'
import { pictureScaler } from '../../documents/pictures/scale-picture.ts'
import { taskBrowsers } from '../browser/task-browsers.ts'
import { taskArtifacts } from '../tasks/task-artifacts.ts'
import { connectorTool } from '../tools/connector-tool.ts'
import { ToolDispatcher } from '../tools/dispatcher.ts'
import { memoryCommitTool } from '../tools/memory-commit.ts'
import { DocumentEngine, probeDocumentEngine } from '../tools/office/document-engine.ts'
import { OfficeTools } from '../tools/office/office-tools.ts'
import type { Core } from './core.ts'

/**
 * Taken from what the function returns, so a new member there is at once visible to the later
 * wiring steps.
 */
export type Capabilities = ReturnType<typeof wireCapabilities>

/** What the agent works with outside the daemon: files, documents, the browser and the person's services. */
export function wireCapabilities(core: Core) {
  const { db, platform, paths, windowRegistry, devFixtures, credentials, threads, events } = core
  const approvalBridge = core.approvals.bridge
  // Passed on as a bare function, so it has to work without `threads` as its `this`.
  const { conversationForThread } = threads

  const scalePicture = pictureScaler(platform.profiles)
  const artifacts = new ArtifactStore(paths.artifacts, paths.artifactReveals, scalePicture)
  // The probe is handed over as a function and does not run on this line.
  const documentEngine = new DocumentEngine(() => probeDocumentEngine(paths.runtimeDir))
  const office = new OfficeTools(artifacts, paths.runtimeDir)
  // A stop has to reach office work by its thread, since that work runs outside the daemon.
  events.on('taskStopped', ({ threadId }) => office.abort(threadId))
  const browsers = taskBrowsers({
    db,
    platform,
    windowRegistry,
    approvalBridge,
    hasOpenCards: threadId => core.approvals.hasOpenCards(threadId),
    artifacts,
    threads,
    events,
  })
  const connectors = lazyConnectors({
    folder: paths.root,
    secrets: platform.secrets,
    account: credentials.account,
    devFixtures,
  })
  // The office handlers are spread first, so a name below would win over the same name among them.
  const tools = new ToolDispatcher({
    db,
    conversationForThread,
    handlers: {
      ...office.handlers,
      browser: browsers.tool,
      connector: connectorTool({ db, connectors, approvalBridge, threads }),
      memory_commit: memoryCommitTool(db),
    },
  })
  events.on('threadRemoved', ({ threadId }) => tools.forgetThread(threadId))
  const files = taskArtifacts(artifacts, conversationForThread)
  return { artifacts, files, documentEngine, office, browsers, connectors, tools }
}
