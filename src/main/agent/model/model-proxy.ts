import type { HostRequests } from '../../../shared/daemon/methods.ts'
import { RpcCallError, RpcError } from '../../../shared/daemon/rpc.ts'
import { uuidv7 } from '../../../shared/identifiers.ts'
import type { TokenUsage } from '../../../shared/usage.ts'
import { describeBodyWithoutContents } from '../../log/index.ts'
import type { AgentLog } from '../agent-log.ts'
import type { AgentdClient } from '../agentd-client.ts'
import type { AnthropicClient, StreamOptions, StreamResult } from './anthropic-client.ts'
import type { CredentialSource } from './credentials.ts'
import { withKeepAlive } from './keep-alive.ts'
import { type ModelRequestBody, normalizeRequestBody } from './normalize-request-body.ts'
import { formatMicroUsd, reserveMicroUsd } from './prices.ts'
import { StreamGate } from './stream-gate.ts'
import type { UsageLedger } from './usage-ledger.ts'

const DEFAULT_CONCURRENCY = 4
const INTERRUPTED = 'the turn was interrupted'

/** What a Mission may still spend. Its tasks share the key, and so the budget. */
export interface MissionBudget {
  key: string
  capMicroUsd: number | null
  spentMicroUsd: number
}

export interface UsageUpdate {
  threadId: string
  turnId: string
  model: string
  usage: TokenUsage
  microUsd: number
  /** All that the thread, and the turn, have spent since the application started. */
  threadMicroUsd: number
  turnMicroUsd: number
  cacheReadInputTokens: number
  suspectedCacheInvalidator: boolean
  source: CredentialSource
}

export interface ModelProxyOptions {
  client: AnthropicClient
  usage: UsageLedger
  notifier: Pick<AgentdClient, 'notifyServer'>
  log?: AgentLog
  /** Puts into a body what the daemon only refers to. */
  resolveBody?: (body: unknown, request: { threadId: string; turnId: string }) => Promise<unknown>
  missionBudget?: (threadId: string) => MissionBudget | null
  onMissionSpendRefused?: (threadId: string) => void
  /** Hears of everything that was paid for, before the daemon hears that the answer has ended. */
  onUsage?: (update: UsageUpdate) => void
  /** How many streams run at once. */
  concurrency?: number
}

interface Stream {
  threadId: string
  turnId: string
  stop: AbortController
  /** The most it can cost, kept back from its Mission's budget until it has ended. */
  reserved?: { key: string; microUsd: number }
}

type Billed = Extract<StreamResult, { microUsd: number }>

/** Serves the daemon's model requests: each is answered with a stream's id at once, and the stream follows. */
export class ModelProxy {
  readonly #options: ModelProxyOptions
  readonly #gate: StreamGate
  readonly #streams = new Map<string, Stream>()

  constructor(options: ModelProxyOptions) {
    this.#options = options
    this.#gate = new StreamGate(options.concurrency ?? DEFAULT_CONCURRENCY)
  }

  get inFlight(): number {
    return this.#streams.size
  }

  async handleModelRequest({
    threadId,
    turnId,
    body,
  }: Omit<HostRequests['model/request'][0], 'stream'>): Promise<{ streamId: string }> {
    const streamId = uuidv7()
    const stream: Stream = { threadId, turnId, stop: new AbortController() }
    // Registered before the first await, so that a Stop in the meantime finds the request.
    this.#streams.set(streamId, stream)
    try {
      const ready = await this.#prepare(stream, body)
      stream.reserved = this.#reserve(threadId, ready)
      const shape = describeBodyWithoutContents(ready)
      this.#options.log?.({ event: 'model_request_accepted', streamId, threadId, turnId, body: shape })
      void this.#serve(streamId, stream, ready)
      return { streamId }
    } catch (error) {
      this.#streams.delete(streamId)
      throw error
    }
  }

  cancelStream(streamId: string): boolean {
    const stream = this.#streams.get(streamId)
    stream?.stop.abort()
    return stream !== undefined
  }

  /** Like its siblings, returns how many streams it stopped, waiting ones included. */
  cancelTurn(turnId: string): number {
    return this.#cancel(stream => stream.turnId === turnId)
  }

  cancelThread(threadId: string): number {
    return this.#cancel(stream => stream.threadId === threadId)
  }

  cancelAll(): number {
    return this.#cancel(() => true)
  }

  #cancel(isMeant: (stream: Stream) => boolean): number {
    const streams = [...this.#streams.values()].filter(isMeant)
    for (const { stop } of streams) stop.abort()
    return streams.length
  }

  async #prepare({ threadId, turnId, stop }: Stream, body: unknown): Promise<ModelRequestBody> {
    const { client, resolveBody } = this.#options
    if (!(await client.hasCredential())) {
      const message = 'no provider key is configured; add one in settings to run a turn'
      throw new RpcCallError(RpcError.PolicyDenied, message)
    }
    const whole = resolveBody ? await resolveBody(body, { threadId, turnId }) : body
    if (stop.signal.aborted) throw new RpcCallError(RpcError.Interrupted, INTERRUPTED)
    return normalizeRequestBody(whole)
  }

  /** Checks and reserves synchronously, so that concurrent requests cannot reserve the same money. */
  #reserve(threadId: string, body: ModelRequestBody): Stream['reserved'] {
    const budget = this.#options.missionBudget?.(threadId)
    if (!budget || budget.capMicroUsd === null) return undefined
    const { key, capMicroUsd, spentMicroUsd } = budget
    const microUsd = reserveMicroUsd(body)
    const reservedMicroUsd = [...this.#streams.values()]
      .filter(({ reserved }) => reserved?.key === key)
      .reduce((sum, { reserved }) => sum + (reserved?.microUsd ?? 0), 0)
    if (spentMicroUsd + reservedMicroUsd + microUsd <= capMicroUsd) return { key, microUsd }
    this.#options.onMissionSpendRefused?.(threadId)
    const [spent, cap] = [spentMicroUsd, capMicroUsd].map(formatMicroUsd)
    throw new RpcCallError(
      RpcError.SpendCapExceeded,
      `this Mission has spent ${spent} of its ${cap} budget, which leaves too little for another step`,
      { spentMicroUsd, capMicroUsd, reservedMicroUsd, reserveMicroUsd: microUsd, mission: true },
    )
  }

  /** Always ends by sending the daemon exactly one "end" or "error" for the stream. */
  async #serve(streamId: string, stream: Stream, body: ModelRequestBody): Promise<void> {
    const { notifier } = this.#options
    const relay = (event: object) => notifier.notifyServer('model/stream/event', { streamId, event })
    const leave = await withKeepAlive(this.#gate.enter(stream.stop.signal), relay)
    try {
      const failure = leave ? await this.#run(stream, body, relay) : { message: INTERRUPTED }
      if (failure) notifier.notifyServer('model/stream/error', { streamId, ...failure })
      else notifier.notifyServer('model/stream/end', { streamId })
    } catch (error) {
      const message = (error instanceof Error && error.message) || 'the model request failed'
      notifier.notifyServer('model/stream/error', { streamId, message })
    } finally {
      this.#streams.delete(streamId)
      leave?.()
    }
  }

  /** Returns why the stream failed, if it did. */
  async #run(
    stream: Stream,
    body: ModelRequestBody,
    onEvent: StreamOptions['onEvent'],
  ): Promise<{ message: string; status?: number } | undefined> {
    const { threadId, turnId, stop } = stream
    let source: CredentialSource = 'own_key'
    const result = await this.#options.client.streamMessage(body, {
      threadId,
      turnId,
      signal: stop.signal,
      onCredentialSource: used => {
        source = used
      },
      onEvent,
    })
    switch (result.kind) {
      case 'completed':
        this.#recordUsage(stream, result, source)
        return undefined
      case 'refusal': {
        this.#recordUsage(stream, result, source)
        const { category, explanation } = result
        return { message: `refusal:${category ?? 'unspecified'}${explanation ? ` — ${explanation}` : ''}` }
      }
      case 'no_credential':
        return { message: 'no provider key is configured' }
      case 'aborted':
        return { message: INTERRUPTED }
      case 'error': {
        const { message, status } = result
        return { message, ...(status && { status }) }
      }
    }
  }

  #recordUsage({ threadId, turnId }: Stream, { kind, model, usage }: Billed, source: CredentialSource): void {
    const { usage: ledger, log, onUsage } = this.#options
    const { microUsd, thread, turn, cache } = ledger.record(threadId, turnId, model, usage)
    if (kind === 'completed' && cache.suspectedInvalidator) {
      const { uncachedInputTokens } = cache
      log?.({ event: 'cache_read_zero', threadId, turnId, model, uncachedInputTokens })
    }
    onUsage?.({
      threadId,
      turnId,
      model,
      usage,
      microUsd,
      threadMicroUsd: thread.microUsd,
      turnMicroUsd: turn.microUsd,
      cacheReadInputTokens: cache.cacheReadInputTokens,
      suspectedCacheInvalidator: cache.suspectedInvalidator,
      source,
    })
  }
}
