import { mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { ProviderBlock } from '../../src/agentd/contracts.ts'
import { AgentdClient } from '../../src/main/agent/agentd-client.ts'
import { utilityTransport } from '../../src/main/agent/agentd-transport.ts'
import type { HostHandlers } from '../../src/main/agent/client-capabilities.ts'
import { normalizeRequestBody } from '../../src/main/agent/model/normalize-request-body.ts'
import type { Utility } from '../../src/platform/contract.ts'
import { utilityHost } from '../../src/platform/node/utility.ts'
import type { DaemonNotifications, DaemonRequests } from '../../src/shared/daemon/methods.ts'
import type { ThreadItem } from '../../src/shared/daemon/thread-items.ts'
import type { ExecutionConfig, TurnRecord } from '../../src/shared/daemon/threads.ts'
import { turnFailure } from '../../src/shared/daemon/turn-failure.ts'
import { uuidv7 } from '../../src/shared/identifiers.ts'
import type { ArtifactRef } from '../../src/shared/tasks/message-parts.ts'
import { AGENTD } from './built-files.ts'
import { type Step, streamStep } from './provider/model-script.ts'
import { type RequestBody, refusalOf } from './provider/provider-rules.ts'

export { call, fails, type Step, say, search, searchResult, stopFor, think } from './provider/model-script.ts'

type Heard = { [M in keyof DaemonNotifications]: { method: M; params: DaemonNotifications[M] } }

export interface ScriptedHost {
  /** For whatever has no shorter way here. */
  readonly client: AgentdClient
  readonly workspace: string
  /** The daemon's own: its logs lie here. */
  readonly dataFolder: string
  /** What the model was sent. */
  readonly asked: RequestBody[]
  /** What the daemon told of, in order. */
  readonly heard: Heard[keyof DaemonNotifications][]
  /** What the daemon wrote to its standard error. */
  complaints(): string
  /** Adds what the model says next, one step for each request. */
  model(...steps: Step[]): void
  /** Returns the id of a new thread on the workspace. */
  startThread(config?: Partial<ExecutionConfig>): Promise<string>
  startTurn(
    threadId: string,
    text: string,
    more?: Partial<DaemonRequests['turn/start'][0]>,
  ): Promise<TurnRecord>
  /** Returns the turn as it ended, once its thread has come to rest. */
  ended(turn: TurnRecord): Promise<TurnRecord>
  /** Starts a turn and waits for its end. */
  run(threadId: string, text: string, more?: Partial<DaemonRequests['turn/start'][0]>): Promise<TurnRecord>
  /** Offers direction to a running turn; returns whether it was taken. */
  steer(turn: TurnRecord, text: string): Promise<boolean>
  stop(threadId: string): Promise<unknown>
  items(threadId: string): Promise<ThreadItem[]>
  /** The history that the model was last sent: of each message its role, and its blocks in short. */
  history(): string[][] | undefined
  /** Kills the daemon wherever it is, and starts the next one on the same data. */
  restart(): Promise<void>
  end(): Promise<void>
}

export interface ScriptedHostOptions {
  /** Answers in place of the usual ones: the person allows everything, and every tool and file succeeds. */
  handlers?: HostHandlers
  env?: Record<string, string>
  /** Lets the daemon ask the guardian, whose answers are steps of the same script. */
  guardian?: boolean
}

/**
 * Starts the built daemon and plays the main process and the model to it. The model refuses what its provider would
 * refuse, and the turn then fails with the reason. Follow it with `onTestFinished(host.end)`.
 */
export async function startScriptedHost({
  handlers,
  env,
  guardian = false,
}: ScriptedHostOptions = {}): Promise<ScriptedHost> {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'orvo-host-')))
  const workspace = join(folder, 'workspace')
  const dataFolder = join(folder, 'data')
  for (const made of [workspace, dataFolder]) mkdirSync(made)
  const script: Step[] = []
  const asked: RequestBody[] = []
  const heard: ScriptedHost['heard'] = []
  const waiting = new Set<() => void>()
  let daemon: Utility
  let gone: Promise<unknown>
  let complaints = ''

  async function stream(streamId: string, body: RequestBody): Promise<void> {
    const fail = (message: string, status?: number) =>
      client.notifyServer('model/stream/error', {
        streamId,
        message,
        status,
        failure: turnFailure(message, status),
      })
    asked.push(body)
    const refusal = refusalOf(...asSent(body))
    if (refusal) return fail(`${refusal.status} ${refusal.message}`, refusal.status)
    const step = script.shift()
    if (!step) return fail('The script has no further step.')
    try {
      for await (const event of streamStep(step))
        client.notifyServer('model/stream/event', { streamId, event })
      client.notifyServer('model/stream/end', { streamId })
    } catch (error) {
      const { message, status } = error as Error & { status?: number }
      fail(message, status)
    }
  }

  const client = new AgentdClient({
    capabilities: {
      dynamicTools: true,
      approvals: 'client',
      fileWatch: false,
      modelProxy: true,
      guardian,
    },
    handlers: {
      'model/request': ({ body }) => {
        const streamId = uuidv7()
        void stream(streamId, body as RequestBody)
        return { streamId }
      },
      'item/tool/call': () => ({ success: true, contentItems: [{ type: 'inputText', text: 'Done.' }] }),
      'browser/requestTakeover': () => ({ acknowledged: true }),
      'artifact/create': ({ name, format, content }) => ({ artifact: artifact(name, format, content) }),
      'item/commandExecution/requestApproval': () => ({ decision: 'allow_once', source: 'person' }),
      'item/fileChange/requestApproval': () => ({ decision: 'allow_once', source: 'person' }),
      'item/network/requestApproval': () => ({ decision: 'deny' }),
      'item/tool/requestUserInput': () => Promise.reject(new Error('Nobody can be asked.')),
      'audit/append': () => ({ seq: 1 }),
      ...handlers,
    },
  })
  listen(client, notification => {
    heard.push(notification)
    if (notification.method === 'thread/status/changed') for (const look of waiting) look()
  })

  async function start(): Promise<void> {
    daemon = utilityHost().start(AGENTD, {
      cwd: dataFolder,
      env: { PATH: process.env.PATH ?? '', HOME: folder, ...env },
      title: 'agentd',
    })
    gone = new Promise(resolve => daemon.once('ended', resolve))
    daemon.stderr.setEncoding('utf8').on('data', text => {
      complaints += text
    })
    client.attach(utilityTransport(daemon))
    await client.initialize()
  }
  async function kill(): Promise<void> {
    daemon.kill()
    await gone
  }
  await start()

  const host: ScriptedHost = {
    client,
    workspace,
    dataFolder,
    asked,
    heard,
    complaints: () => complaints,
    model: (...steps) => void script.push(...steps),
    async startThread(config) {
      const { thread } = await client.request('thread/start', {
        conversationId: 'task',
        cwd: workspace,
        attended: true,
        executionConfig: { ...executionConfig(workspace, dataFolder), ...config },
      })
      return thread.id
    },
    async startTurn(threadId, text, more) {
      const { turn } = await client.request('turn/start', {
        threadId,
        input: [{ v: 1, type: 'text', text }],
        clientMessageId: uuidv7(),
        ...more,
      })
      return turn
    },
    ended: ({ id, threadId }) =>
      new Promise(resolve => {
        const look = () => {
          const at = heard.findIndex(
            ({ method, params }) => method === 'turn/completed' && params.turn.id === id,
          )
          const end = heard[at]
          // A turn's last word is its thread's new status.
          const rests = heard.some(
            ({ method, params }, later) =>
              later > at && method === 'thread/status/changed' && params.threadId === threadId,
          )
          if (end?.method !== 'turn/completed' || !rests) return
          waiting.delete(look)
          resolve(end.params.turn)
        }
        waiting.add(look)
        look()
      }),
    run: async (threadId, text, more) => host.ended(await host.startTurn(threadId, text, more)),
    async steer({ threadId, id: expectedTurnId }, text) {
      const input = [{ v: 1, type: 'text', text } as const]
      const params = { threadId, expectedTurnId, clientMessageId: text, input }
      return (await client.request('turn/steer', params)).accepted
    },
    stop: threadId => client.request('turn/interrupt', { threadId }),
    items: async threadId => (await client.request('thread/items/list', { threadId, limit: 1000 })).items,
    history: () => asked.at(-1)?.messages.map(({ role, content }) => [role, ...content.map(inShort)]),
    async restart() {
      await kill()
      await start()
    },
    async end() {
      await kill()
      rmSync(folder, { recursive: true, force: true })
    },
  }
  return host
}

/** As the main process sends it on: the betas become a header, and each file takes the place of its marker. */
function asSent(given: RequestBody): Parameters<typeof refusalOf> {
  const { betas, ...body } = normalizeRequestBody(given)
  const source = { type: 'text', media_type: 'text/plain', data: 'The content of a file.' }
  const file = { type: 'document', source, citations: { enabled: true } }
  const isMarker = (value: unknown) => (value as { type?: unknown } | null)?.type === 'ostrel_artifact'
  const whole = JSON.parse(JSON.stringify(body), (_, value) => (isMarker(value) ? file : value))
  return [whole, betas as string[]]
}

/** Its text, the tool it calls, or how the tool fared. */
function inShort({ type, text, name, is_error, content }: ProviderBlock): string {
  if (is_error) return `failed: ${content}`
  return String(text ?? name ?? type)
}

function listen(client: AgentdClient, hear: (notification: ScriptedHost['heard'][number]) => void): void {
  const methods: Record<keyof DaemonNotifications, true> = {
    'thread/started': true,
    'thread/status/changed': true,
    'thread/tokenUsage/updated': true,
    'thread/rewound': true,
    'thread/archived': true,
    'turn/started': true,
    'turn/completed': true,
    'turn/error': true,
    'item/started': true,
    'item/completed': true,
    'item/agentMessage/delta': true,
    'item/reasoning/summaryTextDelta': true,
    'item/commandExecution/outputDelta': true,
    'item/fileChange/patchUpdated': true,
    'policy/classified': true,
    'guardian/assessed': true,
  }
  for (const method of Object.keys(methods) as (keyof DaemonNotifications)[]) {
    client.on(method, params => hear({ method, params } as ScriptedHost['heard'][number]))
  }
}

/** A task that may work in its folder and asks before it changes anything. */
const executionConfig = (workspace: string, dataFolder: string): ExecutionConfig => ({
  version: 1,
  modelTier: 'auto',
  effort: 'high',
  workspaceRoot: workspace,
  baseInstructions: 'Work with care.',
  sandbox: {
    enabled: true,
    readableRoots: [workspace],
    writableRoots: [workspace],
    readDenylist: [dataFolder],
    execDenylist: [],
    userDataDir: dataFolder,
    journalDir: join(dataFolder, 'change-journal'),
  },
  approvalPolicy: 'on-request',
  fileEdits: 'ask',
  networkMode: 'deny',
  webEnabled: false,
  dynamicTools: [],
})

const artifact = (name: string, format: ArtifactRef['format'], content: string): ArtifactRef => ({
  id: uuidv7(),
  name,
  mime: 'text/plain',
  bytes: Buffer.byteLength(content),
  sha256: '0'.repeat(64),
  kind: 'generated',
  format,
})
