import { router } from '../procedures.ts'
import { accountRouter } from './account-router.ts'
import { approvalsRouter } from './approvals-router.ts'
import { artifactsRouter } from './artifacts-router.ts'
import { audioRouter } from './audio-router.ts'
import { authRouter } from './auth-router.ts'
import { browserRouter } from './browser-router.ts'
import { connectorsRouter } from './connectors-router.ts'
import { conversationsRouter } from './conversations-router.ts'
import { dataRouter } from './data-router.ts'
import { memoriesRouter } from './memories-router.ts'
import { savedTasksRouter } from './saved-tasks-router.ts'
import { settingsRouter } from './settings-router.ts'
import { systemRouter } from './system-router.ts'
import { threadsRouter } from './threads-router.ts'
import { updatesRouter } from './updates-router.ts'
import { usageRouter } from './usage-router.ts'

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

export type AppRouter = typeof appRouter
