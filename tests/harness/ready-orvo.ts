import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, mkdtempSync, realpathSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { NewConversation } from '../../src/main/ipc/services.ts'
import type { AccountStatus, SignInHandle } from '../../src/shared/accounts.ts'
import type { ConversationSummary, SendReceipt } from '../../src/shared/tasks/tasks.ts'
import { type Orvo, PATIENCE_MS, type StartOptions, startOrvo } from './orvo.ts'
import { callProcedure } from './procedures.ts'
import { type AccountService, startAccountService } from './provider/account-service.ts'

export interface ReadyOptions extends StartOptions {
  /**
   * A scripted turn of the daemon answers every message: "reply", which quotes it, or a journey such as
   * "m1-local-work". Without it the stand-in provider answers, with what `service.model` was given.
   */
  fixture?: string
  /** A provider that outlives the application, for tests that start it again. Its maker ends it. */
  service?: AccountService
}

/** The application as somebody finds it who has been through the first run and can run tasks. */
export interface ReadyOrvo extends Orvo {
  /** The stand-in provider: `service.model([say('Hello.')])` is its next answer. */
  readonly service: AccountService
  /** An empty folder for tasks to work in. In fixture mode it is also what the folder dialog answers. */
  readonly workspace: string
  /** Both answer the procedure's value, and throw the sentence that the page would get. */
  query<T = unknown>(path: string, input?: object): Promise<T>
  mutate<T = unknown>(path: string, input?: object): Promise<T>
  createTask(input?: Partial<NewConversation>): Promise<ConversationSummary & { threadId: string }>
  send(conversationId: string, text: string): Promise<SendReceipt>
  /** Waits until no turn of the task runs and none is about to. */
  settled(conversationId: string): Promise<ConversationSummary>
}

/** Follow it with `onTestFinished(orvo.end)` or `afterAll(orvo.end)`. */
export async function startReadyOrvo({ fixture, env, ...options }: ReadyOptions = {}): Promise<ReadyOrvo> {
  const home = options.home ?? realpathSync(mkdtempSync(join(tmpdir(), 'orvo-home-')))
  const workspace = join(home, 'workspace')
  mkdirSync(workspace, { recursive: true })
  completeFirstRun(join(home, 'data'))
  const service = options.service ?? (await startAccountService())
  const model: Record<string, string> = fixture
    ? { ORVO_DEV_FIXTURES: '1', ORVO_AGENT_FIXTURE: fixture, ORVO_E2E_WORKSPACE: workspace }
    : { ORVO_ACCOUNT_ORIGIN: service.origin }
  const orvo = await startOrvo({ ...options, home, env: { ...model, ...env } })
  await orvo.page.waitForLoadState()

  const query = <T>(path: string, input?: object) => callProcedure<T>(orvo.page, 'query', path, input)
  const mutate = <T>(path: string, input?: object) => callProcedure<T>(orvo.page, 'mutation', path, input)
  if (
    !fixture &&
    !(options.service && (await query<AccountStatus>('account.status')).state === 'signed-in')
  ) {
    const handle = await mutate<SignInHandle>('account.requestSignIn', { email: 'ada@example.com' })
    service.openMail()
    await mutate('account.pollSignIn', handle)
    // The interface has already asked who is signed in.
    await orvo.page.reload()
  }

  return {
    ...orvo,
    service,
    workspace,
    query,
    mutate,
    createTask: input => mutate('conversations.create', { id: randomUUID(), ...input }),
    send: (conversationId, text) =>
      mutate('threads.send', {
        conversationId,
        clientMessageId: randomUUID(),
        parts: [{ v: 1, type: 'text', text }],
      }),
    async settled(conversationId) {
      for (const end = Date.now() + PATIENCE_MS; Date.now() < end; await sleep(20)) {
        const task = await query<ConversationSummary>('conversations.get', { conversationId })
        if (task.status === 'error' || (task.status === 'idle' && task.queuedMessages === 0)) return task
      }
      throw new Error(`The task is still at work. Orvo printed:\n${orvo.printed()}`)
    },
    async end() {
      await orvo.end()
      if (!options.service) await service.end()
      if (!options.home) await rm(home, { recursive: true, force: true, maxRetries: 10 })
    },
  }
}

export function completeFirstRun(root: string): void {
  mkdirSync(root, { recursive: true })
  const file = join(root, 'settings.json')
  const settings = { schemaVersion: 2, onboardingCompletedAt: 1, folders: [dirname(root)] }
  if (!existsSync(file)) writeFileSync(file, JSON.stringify(settings))
}
