import { mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { ThreadItem } from '../shared/daemon/thread-items.ts'
import type { ExecutionConfig, TurnRecord } from '../shared/daemon/threads.ts'
import { EMPTY_USAGE } from '../shared/usage.ts'
import type { ThreadState, ThreadStore, ToolCall } from './contracts.ts'
import { fallbackExecutionConfig } from './threads/execution-config.ts'
import { rolloutLogs } from './threads/rollout-log.ts'
import { newThreadState } from './threads/thread-state.ts'
import { threadStore } from './threads/thread-store.ts'

export interface ThreadFixture {
  /** Holds the workspace and whatever a test puts beside it. */
  base: string
  workspace: string
  state: ThreadState
  turn: TurnRecord
  store: ThreadStore
  /** What the main process was told. */
  sent: { method: string; params: unknown }[]
  /** The items that were finished, in order. */
  completed(): ThreadItem[]
  call<Input>(input: Input): ToolCall<Input>
  remove(): void
}

/** A thread over a real workspace, with a real store and log, for tests of what works on one. */
export function threadFixture(config: Partial<ExecutionConfig> = {}): ThreadFixture {
  const base = realpathSync(mkdtempSync(join(tmpdir(), 'orvo-thread-')))
  const workspace = join(base, 'workspace')
  const userDataDir = join(base, 'user-data')
  const logFolder = join(userDataDir, 'rollouts')
  for (const folder of [workspace, logFolder]) mkdirSync(folder, { recursive: true })

  const fallback = fallbackExecutionConfig(workspace, join(userDataDir, 'journal'))
  const roots = [workspace]
  const state = newThreadState(
    {
      id: 'thread',
      conversationId: 'task',
      cwd: workspace,
      tier: 'auto',
      effort: 'high',
      attended: true,
      status: 'running',
      createdAt: 1,
      updatedAt: 1,
      usage: EMPTY_USAGE,
    },
    {
      ...fallback,
      workspaceRoot: workspace,
      approvalPolicy: 'on-request',
      sandbox: {
        ...fallback.sandbox,
        enabled: true,
        readableRoots: roots,
        writableRoots: roots,
        readDenylist: [userDataDir],
        userDataDir,
      },
      ...config,
    },
  )
  const turn: TurnRecord = {
    id: 'turn',
    threadId: 'thread',
    status: 'running',
    startedAt: 1,
    usage: EMPTY_USAGE,
  }
  const sent: ThreadFixture['sent'] = []
  const store = threadStore(new Map([['thread', state]]), rolloutLogs(logFolder), (method, params) => {
    // As it was when it was sent: the link turns it into text at once.
    sent.push({ method, params: structuredClone(params) })
  })
  return {
    base,
    workspace,
    state,
    turn,
    store,
    sent,
    completed: () =>
      sent
        .filter(({ method }) => method === 'item/completed')
        .map(({ params }) => (params as { item: ThreadItem }).item),
    call: input => ({ state, turn, callId: 'call', input, signal: new AbortController().signal }),
    remove: () => rmSync(base, { recursive: true, force: true }),
  }
}
