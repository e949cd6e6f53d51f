import { randomUUID } from 'node:crypto'
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, vi } from 'vitest'
import { testDatabases } from '../../src/main/db/databases.fixture.ts'
import { type EntityStores, listMessages } from '../../src/main/db/index.ts'
import type { NewConversation, OutgoingMessage } from '../../src/main/ipc/services.ts'
import { PathResolver, prepareUserData } from '../../src/main/paths/index.ts'
import { MainRuntime } from '../../src/main/runtime/main-runtime.ts'
import { SettingsStore } from '../../src/main/settings/index.ts'
import { WindowRegistry } from '../../src/main/windows/index.ts'
import type { Utilities, Utility } from '../../src/platform/contract.ts'
import { fakePlatform } from '../../src/platform/fake.ts'
import { utilityHost } from '../../src/platform/node/utility.ts'
import type { AppInfo } from '../../src/shared/application.ts'
import type { ExecutionEvent } from '../../src/shared/ipc/execution-events.ts'
import { messageText } from '../../src/shared/tasks/message-parts.ts'
import { AGENTD } from './built-files.ts'
import { startAccountService } from './provider/account-service.ts'

/**
 * The runtime in the test's own process, with the true daemon and the stand-in provider but without a window: much
 * quicker than the whole application. It ends with the test.
 */
export async function startRuntime(db: EntityStores = testDatabases()) {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'orvo-runtime-')))
  const workspace = join(folder, 'workspace')
  mkdirSync(workspace)
  const paths = new PathResolver(join(folder, 'data'), 'dev')
  await prepareUserData(paths, paths.root)
  const settings = await SettingsStore.open(paths.settingsFile)
  const service = await startAccountService()
  vi.stubEnv('ORVO_ACCOUNT_ORIGIN', service.origin)
  vi.stubEnv('ORVO_MODEL_MAX_RETRIES', '0')
  // Until a log file is opened, the log goes to the console.
  for (const stream of [process.stdout, process.stderr]) vi.spyOn(stream, 'write').mockReturnValue(true)

  const platform = fakePlatform()
  const processes = utilityHost()
  let daemon: Utility | undefined
  const utility: Utilities = {
    start(...args) {
      daemon = processes.start(...args)
      return daemon
    },
  }
  const build = (stores: EntityStores) =>
    new MainRuntime({
      platform: { ...platform, utility },
      paths,
      db: stores,
      settings,
      windowRegistry: new WindowRegistry(),
      agentdModule: AGENTD,
      appInfo: () => ({ version: '0.1.0', packaged: false }) as AppInfo,
    })
  let runtime = build(db)
  onTestFinished(async () => {
    await runtime.stop()
    await settings.flush()
    await service.end()
    vi.unstubAllEnvs()
    vi.restoreAllMocks()
    rmSync(folder, { recursive: true, force: true })
  })
  const signIn = await runtime.services.account.requestSignIn('ada@example.com')
  service.openMail()
  await runtime.services.account.pollSignIn(signIn)
  await runtime.start()

  return {
    db: db.app,
    paths,
    workspace,
    service,
    platform,
    get runtime() {
      return runtime
    },
    get services() {
      return runtime.services
    },

    /** A task on the workspace, with short ways to work with it. */
    async createTask(input: Partial<NewConversation> = {}) {
      const defaults = {
        id: randomUUID(),
        projectId: null,
        title: '',
        cwd: workspace,
        parentConversationId: null,
      }
      const { id, threadId } = await runtime.services.conversations.create({ ...defaults, ...input })
      const heard: ExecutionEvent[] = []
      runtime.services.conversations.onExecutionEvent(id, event => heard.push(event))
      const summary = () => runtime.services.conversations.get(id)
      return {
        id,
        threadId: threadId ?? '',
        /** Its live events until the next relaunch. */
        heard,
        summary,
        send: (text: string, more: Partial<OutgoingMessage> = {}) =>
          runtime.services.threads.send({
            conversationId: id,
            clientMessageId: randomUUID(),
            parts: [{ v: 1, type: 'text', text }],
            ...more,
          }),
        /** Waits until the task is idle with nothing queued. */
        idle: () =>
          expect.poll(summary, { interval: 10 }).toMatchObject({ status: 'idle', queuedMessages: 0 }),
        /** The texts of its stored messages. */
        stored: () => listMessages(db.app, id).map(({ parts }) => messageText(parts)),
      }
    },

    /** Ends the daemon as a crash does. */
    async killDaemon(): Promise<void> {
      const ended = new Promise(resolve => daemon?.once('ended', resolve))
      daemon?.kill()
      await ended
    },

    /** Quits, and starts the next runtime on the same data once `meanwhile` has had its way with them. */
    async relaunch(meanwhile: () => unknown = () => {}, stores: EntityStores = db): Promise<void> {
      await runtime.stop()
      await meanwhile()
      runtime = build(stores)
      await runtime.start()
    },
  }
}
