import { RpcCallError, RpcError } from '../../../shared/rpc.ts'
import type { AgentdClient, AgentLog } from '../../agent/agentd-client.ts'
import { AnthropicClient } from '../../agent/model/anthropic-client.ts'
import type { CredentialProvider } from '../../agent/model/credentials.ts'
import { ModelProxy, type UsageUpdate } from '../../agent/model/model-proxy.ts'
import { UsageLedger } from '../../agent/model/usage-ledger.ts'
import { addThreadUsage, type DbHandle, recordUsageEvent } from '../../db/index.ts'
import { createLogger } from '../../log/index.ts'

export interface ModelAccessOptions {
  db: DbHandle
  credentials: CredentialProvider
  /** Takes the answers to the daemon. */
  notifier: Pick<AgentdClient, 'notifyServer'>
  env: NodeJS.ProcessEnv
  logTo: (event: string) => AgentLog
}

const log = createLogger('runtime')

/** Ties the model to the tasks: their threads are charged for it, and their turns end it. */
export class ModelAccess {
  readonly client: AnthropicClient
  readonly proxy: ModelProxy
  readonly #db: DbHandle
  readonly #usage = new UsageLedger()

  constructor({ db, credentials, notifier, env, logTo }: ModelAccessOptions) {
    this.#db = db
    this.client = new AnthropicClient({ credentials, log: logTo('model.event'), ...limitsIn(env) })
    this.proxy = new ModelProxy({
      client: this.client,
      usage: this.#usage,
      notifier,
      log: logTo('model.proxy'),
      resolveBody: refuseArtifacts,
      onUsage: update => this.#charge(update),
    })
  }

  /** What the daemon has stopped to listen to would still be billed. */
  endTurn(turnId: string): void {
    this.proxy.cancelTurn(turnId)
    this.#usage.forgetTurn(turnId)
  }

  /** The answer is there and paid for, so it does not fail for want of a record. */
  #charge({ threadId, turnId, model, usage, microUsd, source }: UsageUpdate): void {
    try {
      addThreadUsage(this.#db, threadId, { ...usage, costMicroUsd: microUsd })
      recordUsageEvent(this.#db, { at: Date.now(), threadId, turnId, model, ...usage, microUsd, source })
    } catch (error) {
      log.warn('usage.record_failed', { message: String(error) })
    }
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

/** Nothing can yet put a file's content in its marker's place, and the provider would not say what it misses. */
async function refuseArtifacts(body: unknown): Promise<unknown> {
  if (JSON.stringify(body).includes('"type":"ostrel_artifact"')) {
    throw new RpcCallError(RpcError.PolicyDenied, 'Files cannot be shown to the model yet.')
  }
  return body
}
