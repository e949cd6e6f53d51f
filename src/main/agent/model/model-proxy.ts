import type { HostRequests } from '../../../shared/daemon/methods.ts'
import { RpcCallError, RpcError } from '../../../shared/daemon/rpc.ts'
import { turnFailure } from '../../../shared/daemon/turn-failure.ts'
import { uuidv7 } from '../../../shared/identifiers.ts'
import { WORKER_ROUTES } from '../../../shared/model-routes.ts'
import type { TokenUsage } from '../../../shared/usage.ts'
import { describeBodyWithoutContents } from '../../log/index.ts'
import type { AgentLog } from '../agent-log.ts'
import type { AgentdClient } from '../agentd-client.ts'
import type { AnthropicClient, StreamOptions, StreamResult } from './anthropic-client.ts'
import type { CredentialSource } from './credentials.ts'
import { withKeepAlive } from './keep-alive.ts'
import { MissionBudgets, type MissionSpending, type OpenRequest } from './mission-budgets.ts'
import { type ModelRequestBody, normalizeRequestBody } from './normalize-request-body.ts'
import type { UsageLedger } from './usage-ledger.ts'
import { WaitingLine } from './waiting-line.ts'

const DEFAULT_CONCURRENCY = 4
const INTERRUPTED = 'the turn was interrupted'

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

export interface ModelProxyOptions extends MissionSpending {
  client: AnthropicClient
  usage: UsageLedger
  notifier: Pick<AgentdClient, 'notifyServer'>
  log?: AgentLog
  /** Puts into a body what the daemon only refers to. */
  resolveBody?: (body: unknown, request: { threadId: string; turnId: string }) => Promise<unknown>
  /** Whether the thread's turn is being stopped. The daemon may have asked just before it heard of that. */
  isStopping?: (threadId: string) => boolean
  /** Whether nobody is there who could try again. */
  isUnattended?: (threadId: string) => boolean
  /** Hears of everything that was paid for, before the daemon hears that the answer has ended. */
  onUsage?: (update: UsageUpdate) => void
  /** How many streams run at once. */
  concurrency?: number
}

interface Stream {
  threadId: string
  turnId: string
  stop: AbortController
}

type Billed = Extract<StreamResult, { microUsd: number }>

/** Serves the daemon's model requests: each is answered with a stream's id at once, and the stream follows. */
export class ModelProxy {
  readonly #options: ModelProxyOptions
  readonly #streams = new Map<string, Stream>()
  readonly #running = new Set<OpenRequest>()
  readonly #line = new WaitingLine()
  readonly #budgets: MissionBudgets

  constructor(options: ModelProxyOptions) {
    this.#options = options
    this.#budgets = new MissionBudgets(options)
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
      const shape = describeBodyWithoutContents(ready)
      const request = this.#budgets.open(threadId, ready)
      this.#options.log?.({ event: 'model_request_accepted', streamId, threadId, turnId, body: shape })
      void this.#serve(streamId, stream, request)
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
    const { client, resolveBody, isStopping } = this.#options
    if (!(await client.hasCredential())) {
      const message = 'no provider key is configured; add one in settings to run a turn'
      throw new RpcCallError(RpcError.PolicyDenied, message)
    }
    const whole = resolveBody ? await resolveBody(body, { threadId, turnId }) : body
    if (stop.signal.aborted || isStopping?.(threadId)) {
      throw new RpcCallError(RpcError.Interrupted, INTERRUPTED)
    }
    return normalizeRequestBody(whole)
  }

  /** Always ends by sending the daemon exactly one "end" or "error" for the stream. */
  async #serve(streamId: string, stream: Stream, request: OpenRequest): Promise<void> {
    const { notifier } = this.#options
    const relay = (event: object) => notifier.notifyServer('model/stream/event', { streamId, event })
    const fail = ({ message, status }: { message: string; status?: number }) => {
      const failure = turnFailure(message, status)
      notifier.notifyServer('model/stream/error', { streamId, message, status, failure })
    }
    try {
      const goesOn = await withKeepAlive(this.#waitInLine(request, stream.stop.signal), relay)
      const failure = goesOn ? await this.#run(stream, request, relay) : { message: INTERRUPTED }
      if (failure) fail(failure)
      else notifier.notifyServer('model/stream/end', { streamId })
    } catch (error) {
      fail({ message: (error instanceof Error && error.message) || 'the model request failed' })
    } finally {
      this.#streams.delete(streamId)
      this.#running.delete(request)
      this.#budgets.close(request)
      this.#line.advance()
    }
  }

  /** Resolves to false when the request is stopped before its turn comes. */
  async #waitInLine(request: OpenRequest, signal: AbortSignal): Promise<boolean> {
    // The agent waits only seconds for its guardian, whose answer costs a cent at most.
    if (request.body.max_tokens <= WORKER_ROUTES.guardian.maxTokens) return true
    const { concurrency = DEFAULT_CONCURRENCY } = this.#options
    return this.#line.wait(() => {
      if (this.#running.size >= concurrency || !this.#budgets.hasRoomFor(request)) return false
      this.#running.add(request)
      return true
    }, signal)
  }

  /** Without this, four requests to a provider out of reach would hold up whoever writes in another task. */
  async #giveWay(request: OpenRequest, wait: Promise<void>, signal: AbortSignal): Promise<void> {
    this.#running.delete(request)
    this.#line.advance()
    await wait
    await this.#waitInLine(request, signal)
  }

  /** Returns why the stream failed, if it did. */
  async #run(
    stream: Stream,
    request: OpenRequest,
    onEvent: StreamOptions['onEvent'],
  ): Promise<{ message: string; status?: number } | undefined> {
    const { threadId, turnId, stop } = stream
    const { client, isUnattended } = this.#options
    // The agent does not wait so long for its guardian, which has no place to give up.
    const isPatient = this.#running.has(request) && isUnattended?.(threadId)
    let source: CredentialSource = 'own_key'
    const result = await client.streamMessage(this.#budgets.affordableBody(request), {
      threadId,
      turnId,
      signal: stop.signal,
      onCredentialSource: used => {
        source = used
      },
      onEvent,
      betweenTries: isPatient ? wait => this.#giveWay(request, wait, stop.signal) : undefined,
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
      case 'error':
        return result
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
