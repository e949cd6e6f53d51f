import { setTimeout as wait } from 'node:timers/promises'
import type Anthropic from '@anthropic-ai/sdk'
import type {
  BetaMessage,
  BetaMessageStreamParams,
  BetaRawMessageStreamEvent,
} from '@anthropic-ai/sdk/resources/beta/messages'
import { PROVIDER_ORIGIN } from '../../../shared/brand.ts'
import type { TokenUsage } from '../../../shared/usage.ts'
import type { AgentLog } from '../agent-log.ts'
import { sameOriginFetch } from '../same-origin-fetch.ts'
import { classifyError } from './classify-error.ts'
import {
  type CredentialProvider,
  type CredentialSource,
  credentialSourceOf,
  type ProviderCredential,
} from './credentials.ts'
import { withKeepAlive } from './keep-alive.ts'
import { replaceLoneSurrogates } from './lone-surrogates.ts'
import type { ModelRequestBody } from './normalize-request-body.ts'
import { pingMiddleware } from './ping-middleware.ts'
import { estimateMicroUsd } from './prices.ts'
import { toTokenUsage } from './reported-usage.ts'
import { type CacheReport, cacheReport } from './usage-ledger.ts'

const DEFAULT_TIMEOUT_MS = 600_000
const DEFAULT_MAX_RETRIES = 3
const DEFAULT_BASE_BACKOFF_MS = 500
const DEFAULT_MAX_BACKOFF_MS = 20_000
/** The longest "retry-after" that is honoured; the daemon's wait for the stream would not last longer. */
const MAX_RETRY_AFTER_MS = 180_000
/** Longer would be most of a turn, which would then end at its time limit and hide why. */
const PATIENCE_MS = 240_000

export interface AnthropicClientOptions {
  credentials: CredentialProvider
  log?: AgentLog
  requestTimeoutMs?: number
  /** After the first attempt. */
  maxRetries?: number
  baseBackoffMs?: number
  maxBackoffMs?: number
  /** Ends early when the signal fires. */
  sleep?: (ms: number, signal: AbortSignal) => Promise<void>
}

export interface StreamOptions {
  threadId: string
  turnId: string
  signal: AbortSignal
  onCredentialSource?: (source: CredentialSource) => void
  /** Hears the provider's events as they come, and a ping now and then while there are none to come. */
  onEvent: (event: BetaRawMessageStreamEvent | { type: 'ping' }) => void
  /**
   * For a request that nobody is there to repeat: for four minutes it is tried up to ten times as often. Each wait for
   * the next try goes through this function.
   */
  betweenTries?: (wait: Promise<void>) => Promise<unknown>
}

interface Billed {
  model: string
  usage: TokenUsage
  microUsd: number
}

export type StreamResult =
  | { kind: 'no_credential' }
  | { kind: 'aborted' }
  | { kind: 'error'; message: string; status?: number; retryable: boolean; requestId?: string }
  | ({ kind: 'refusal'; category: string | null; explanation: string | null } & Billed)
  | ({ kind: 'completed'; stopReason: string | null; message: BetaMessage; cache: CacheReport } & Billed)

/** Sends model requests to the provider, or to the account's service in its place. */
export class AnthropicClient {
  readonly #options: Required<AnthropicClientOptions>
  #sdk: Anthropic | undefined

  constructor({
    credentials,
    log = () => {},
    requestTimeoutMs = DEFAULT_TIMEOUT_MS,
    maxRetries = DEFAULT_MAX_RETRIES,
    baseBackoffMs = DEFAULT_BASE_BACKOFF_MS,
    maxBackoffMs = DEFAULT_MAX_BACKOFF_MS,
    sleep = defaultSleep,
  }: AnthropicClientOptions) {
    this.#options = { credentials, log, requestTimeoutMs, maxRetries, baseBackoffMs, maxBackoffMs, sleep }
  }

  /** Forgets the key that was last used. The next request asks for its own, as every one does. */
  invalidateCredential(): void {
    this.#sdk = undefined
  }

  async hasCredential(): Promise<boolean> {
    return Boolean((await this.#options.credentials.getCredential())?.apiKey)
  }

  /** Tries a credential, without spending anything. */
  async validateCredential(
    credentials: CredentialProvider,
  ): Promise<{ ok: true } | { ok: false; message: string; status?: number }> {
    const credential = await credentials.getCredential()
    if (!credential?.apiKey) return { ok: false, message: 'No provider key is configured.' }
    try {
      const sdk = await createSdk(credential, this.#options.requestTimeoutMs)
      await sdk.models.list({ limit: 1 })
      return { ok: true }
    } catch (error) {
      const { message, status } = await classifyError(error, credential.apiKey)
      return { ok: false, message, status }
    }
  }

  /** Streams one answer. What fails before any of it was relayed is tried again. */
  async streamMessage(body: ModelRequestBody, options: StreamOptions): Promise<StreamResult> {
    const { threadId, turnId, signal, onCredentialSource, onEvent, betweenTries } = options
    const { log, maxRetries, sleep } = this.#options
    const credential = await this.#options.credentials.getCredential()
    if (!credential?.apiKey) return { kind: 'no_credential' }
    const sdk = await this.#sdkFor(credential)
    onCredentialSource?.(credentialSourceOf(credential))

    let failingSince: number | undefined
    for (let attempt = 0; ; attempt++) {
      if (signal.aborted) return { kind: 'aborted' }
      let hasRelayed = false
      try {
        // Its parameters are the daemon's, which the provider checks.
        const stream = sdk.beta.messages.stream(body as unknown as BetaMessageStreamParams, {
          signal,
          middleware: [pingMiddleware(() => onEvent({ type: 'ping' }))],
        })
        // An overloaded provider may begin a message and then give up. Held back until more comes, that beginning is
        // no reason not to try again.
        let start: BetaRawMessageStreamEvent | undefined
        // Relayed synchronously: the library later mutates these events while it assembles the message.
        stream.on('streamEvent', event => {
          if (event.type === 'message_start') {
            start = structuredClone(event)
            return
          }
          hasRelayed = true
          if (start) onEvent(start)
          start = undefined
          onEvent(event)
        })
        return resultOf(await stream.finalMessage())
      } catch (error) {
        if (signal.aborted) return { kind: 'aborted' }
        const { retryAfterMs, ...failure } = await classifyError(error, credential.apiKey)
        const { status, retryable, message } = failure
        log({ event: 'model_request_failed', threadId, turnId, status, attempt, retryable, message })
        if (status === 402 && credential.onSpent) {
          credential.onSpent()
          if (await this.hasCredential()) return this.streamMessage(body, options)
        }
        const delay = retryAfterMs ?? this.#backoffMs(attempt)
        failingSince ??= performance.now()
        const isPatient = betweenTries && performance.now() - failingSince < PATIENCE_MS
        const retries = isPatient ? maxRetries * 10 : maxRetries
        if (!retryable || hasRelayed || attempt >= retries || delay > MAX_RETRY_AFTER_MS) {
          return { kind: 'error', ...failure }
        }
        // Many waits, each too short for a ping, would together be too long a silence for the daemon.
        if (betweenTries) onEvent({ type: 'ping' })
        const wait = sleep(delay, signal)
        await withKeepAlive(betweenTries?.(wait) ?? wait, onEvent)
      }
    }
  }

  /** With jitter, so that requests that failed together do not retry together. */
  #backoffMs(attempt: number): number {
    const { baseBackoffMs, maxBackoffMs } = this.#options
    return Math.floor(Math.random() * Math.min(maxBackoffMs, baseBackoffMs * 2 ** attempt))
  }

  /** The client is cached for each credential; the credential may change from one request to the next. */
  async #sdkFor(credential: ProviderCredential): Promise<Anthropic> {
    const { apiKey, baseUrl = PROVIDER_ORIGIN } = credential
    if (this.#sdk?.apiKey !== apiKey || this.#sdk.baseURL !== baseUrl) {
      this.#sdk = await createSdk(credential, this.#options.requestTimeoutMs)
    }
    return this.#sdk
  }
}

/**
 * Every option is set, since the library reads missing ones from the environment. Imported late, to keep the start
 * fast.
 */
async function createSdk(
  { apiKey, baseUrl, onAnswer }: ProviderCredential,
  timeout: number,
): Promise<Anthropic> {
  const { Anthropic } = await import('@anthropic-ai/sdk')
  // The library has no option to ignore these headers. They can hold a gateway's tokens or replace the person's
  // key.
  delete process.env.ANTHROPIC_CUSTOM_HEADERS
  return new Anthropic({
    apiKey,
    baseURL: baseUrl ?? PROVIDER_ORIGIN,
    // The account's service knows a session by this header alone.
    ...(baseUrl && { defaultHeaders: { 'x-api-key': apiKey, authorization: null } }),
    timeout,
    // We retry ourselves: the library's retries would bypass the spending limits.
    maxRetries: 0,
    logLevel: 'off',
    openTelemetry: false,
    async fetch(url, { body, ...init } = {}) {
      const answer = await sameOriginFetch(String(url), {
        ...init,
        body: typeof body === 'string' ? replaceLoneSurrogates(body) : body,
      })
      await onAnswer?.(answer)
      return answer
    },
  })
}

function resultOf(message: BetaMessage): StreamResult {
  const { model, stop_reason: stopReason, stop_details: details } = message
  const usage = toTokenUsage(message.usage)
  const billed = { model, usage, microUsd: estimateMicroUsd(model, usage) }
  // What a model said before it declined is no answer.
  if (stopReason === 'refusal') {
    const { category = null, explanation = null } = details?.type === 'refusal' ? details : {}
    return { kind: 'refusal', category, explanation, ...billed }
  }
  return { kind: 'completed', stopReason, message, cache: cacheReport(usage, false), ...billed }
}

const defaultSleep = (ms: number, signal: AbortSignal): Promise<void> =>
  wait(ms, undefined, { signal }).catch(() => {}) // Stopped; whoever slept looks at the signal.
