import type { AgentdClient } from '../../agent/agentd-client.ts'
import { AnthropicClient } from '../../agent/model/anthropic-client.ts'
import type { CredentialProvider } from '../../agent/model/credentials.ts'
import { ModelProxy, type ModelProxyOptions, type UsageUpdate } from '../../agent/model/model-proxy.ts'
import { UsageLedger } from '../../agent/model/usage-ledger.ts'
import { addThreadUsage, type DbHandle, getThread, recordUsageEvent } from '../../db/index.ts'
import type { ExecutionStreams } from '../threads/execution-streams.ts'
import { attempt, logTo } from '../threads/logging.ts'
import type { TaskEvents } from '../threads/task-events.ts'
import { usageForThread } from '../threads/thread-records.ts'

export interface ModelAccessOptions
  extends Pick<
    ModelProxyOptions,
    'resolveBody' | 'missionBudget' | 'onMissionSpendRefused' | 'isStopping' | 'isUnattended'
  > {
  db: DbHandle
  credentials: CredentialProvider
  /** Takes the answers to the daemon. */
  notifier: Pick<AgentdClient, 'notifyServer'>
  streams: ExecutionStreams
  events: TaskEvents
  env: NodeJS.ProcessEnv
}

/** Ties the model to the tasks: their threads are charged for it, and their turns end it. */
export class ModelAccess {
  readonly client: AnthropicClient
  readonly proxy: ModelProxy
  readonly #options: ModelAccessOptions
  readonly #usage = new UsageLedger()

  constructor(options: ModelAccessOptions) {
    this.#options = options
    const { credentials, env } = options
    this.client = new AnthropicClient({ credentials, log: logTo('model.event'), ...limitsIn(env) })
    this.proxy = new ModelProxy({
      ...options,
      client: this.client,
      usage: this.#usage,
      log: logTo('model.proxy'),
      onUsage: update => this.#charge(update),
    })
  }

  /** Cancels the turn's streams: the provider would bill for them although the daemon no longer listens. */
  endTurn(turnId: string): void {
    this.proxy.cancelTurn(turnId)
    this.#usage.forgetTurn(turnId)
  }

  forgetThread(threadId: string): void {
    this.proxy.cancelThread(threadId)
    this.#usage.forgetThread(threadId)
  }

  /** The answer is already paid for, so a write that fails stops neither the other writes nor the answer. */
  #charge({ threadId, turnId, model, usage, microUsd, source }: UsageUpdate): void {
    const { db, streams, events } = this.#options
    attempt('usage.total_failed', () => addThreadUsage(db, threadId, { ...usage, costMicroUsd: microUsd }))
    attempt('usage.record_failed', () =>
      recordUsageEvent(db, { at: Date.now(), threadId, turnId, model, ...usage, microUsd, source }),
    )
    events.raise('usageCharged', { threadId, microUsd })
    const row = attempt('usage.read_failed', () => getThread(db, threadId))
    if (!row) return
    const totals = { usage: usageForThread(row), costMicroUsd: row.totalCostMicroUsd }
    streams.emit(threadId, { kind: 'usage', threadId, ...totals })
  }
}

function limitsIn({
  ORVO_MODEL_TIMEOUT_MS: timeout,
  ORVO_MODEL_MAX_RETRIES: retries = '',
}: NodeJS.ProcessEnv) {
  return {
    ...(Number(timeout) > 0 && { requestTimeoutMs: Number(timeout) }),
    ...(/^\d+$/.test(retries) && { maxRetries: Number(retries) }),
  }
}
