/*
 * Joins the routers of the separate areas into one tRPC tree. A key here becomes the first part of
 * a path, so transcribe in audioRouter is called as audio.transcribe, and renaming a key moves all
 * the procedures under it. Nothing is decided at this level: guards, input checks and calls to the
 * services belong to the routers joined. A procedure added to one of them must also be listed in
 * catalogue.test.ts, or that test fails.
 */
import { router } from '../procedures.ts'
import { accountRouter } from './application/account-router.ts'
import { audioRouter } from './application/audio-router.ts'
import { authRouter } from './application/auth-router.ts'
import { connectorsRouter } from './application/connectors-router.ts'
import { dataRouter } from './application/data-router.ts'
import { settingsRouter } from './application/settings-router.ts'
import { systemRouter } from './application/system-router.ts'
import { updatesRouter } from './application/updates-router.ts'
import { usageRouter } from './application/usage-router.ts'
import { approvalsRouter } from './tasks/approvals-router.ts'
import { artifactsRouter } from './tasks/artifacts-router.ts'
import { browserRouter } from './tasks/browser-router.ts'
import { conversationsRouter } from './tasks/conversations-router.ts'
import { memoriesRouter } from './tasks/memories-router.ts'
import { savedTasksRouter } from './tasks/saved-tasks-router.ts'
import { threadsRouter } from './tasks/threads-router.ts'

/** Every procedure the page can call, by its dotted path. */
export const appRouter = router({
  system: systemRouter,
  auth: authRouter,
  account: accountRouter,
  settings: settingsRouter,
  conversations: conversationsRouter,
  threads: threadsRouter,
  approvals: approvalsRouter,
  artifacts: artifactsRouter,
  audio: audioRouter,
  browser: browserRouter,
  connectors: connectorsRouter,
  memories: memoriesRouter,
  data: dataRouter,
  savedTasks: savedTasksRouter,
  updates: updatesRouter,
  usage: usageRouter,
})

/**
 * Only a type, so code that calls the router can be checked against its paths, inputs and answers
 * without loading the main process modules.
 */
export type AppRouter = typeof appRouter
