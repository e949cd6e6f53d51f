/*
 * Speaks JSON-RPC in both directions over one link. A request is entered in `#pending` under a
 * fresh id and then written; bytes coming in pass through the decoder and are sorted by `classify`
 * into requests to serve, notifications to hand out and responses to settle. An entry leaves
 * `#pending` only through `#take`, so whichever comes first of answer, time-out, abort and
 * cancelling settles the request, and the others find nothing. A failing transport is logged and
 * does not throw at the caller.
 */
import { awakeTimeout } from '../node/awake-timeout.ts'
import type {
  DaemonNotifications,
  DaemonRequests,
  HostNotifications,
  HostRequests,
} from '../shared/daemon/methods.ts'
import {
  classify,
  RpcCallError,
  RpcError,
  type RpcErrorBody,
  type RpcFrame,
  type RpcId,
  type RpcNotification,
  type RpcRequest,
  type RpcResponse,
} from '../shared/daemon/rpc.ts'
import { errMessage } from '../shared/err-message.ts'
import type { HostLink } from './contracts.ts'
import { type DecodeResult, encodeFrame, NdjsonDecoder } from './ndjson.ts'

const DEFAULT_REQUEST_TIMEOUT_MS = 120_000

/** Where frames go; each text is one whole frame. */
export interface PeerTransport {
  write(text: string): void
}

export type PeerLog = (level: 'warn' | 'error', message: string, detail?: unknown) => void

export interface RequestOptions {
  /** 0 or less waits for ever. */
  timeoutMs?: number
  signal?: AbortSignal
}

interface PendingRequest {
  method: string
  resolve: (result: unknown) => void
  reject: (error: RpcCallError) => void
  /**
   * Stops the timer and lets go of the abort signal, which may outlive the request by far.
   */
  cleanup: () => void
}

type RequestHandler = (params: unknown) => Promise<unknown>
type NotificationListener = (params: unknown) => void

/**
 * The daemon's end of the link to the main process. What comes in is handed on as received: whoever handles a
 * method reads its parameters leniently. What the main process answers is trusted to be what the catalogue says.
 */
export class RpcPeer implements HostLink {
  readonly #transport: PeerTransport
  readonly #timeoutMs: number
  readonly #log: PeerLog
  readonly #decoder = new NdjsonDecoder()
  readonly #pending = new Map<RpcId, PendingRequest>()
  readonly #handlers = new Map<string, RequestHandler>()
  readonly #listeners = new Map<string, Set<NotificationListener>>()
  #nextId = 1
  /**
   * Set by `close` and not cleared again; from then on `request` rejects without writing anything.
   */
  #closed = false

  constructor(transport: PeerTransport, options: { timeoutMs?: number; log?: PeerLog } = {}) {
    this.#transport = transport
    this.#timeoutMs = options.timeoutMs ?? DEFAULT_REQUEST_TIMEOUT_MS
    this.#log = options.log ?? logToStandardError
  }

  get pendingCount(): number {
    return this.#pending.size
  }

  /** Takes bytes as they come; a frame may be spread over many calls. */
  ingest(chunk: Buffer): void {
    for (const result of this.#decoder.push(chunk)) this.#receive(result)
  }

  request<M extends keyof HostRequests>(
    method: M,
    params: HostRequests[M][0],
    options: RequestOptions = {},
  ): Promise<HostRequests[M][1]> {
    if (this.#closed) return Promise.reject(new RpcCallError(RpcError.Internal, 'peer is closed'))
    const { timeoutMs = this.#timeoutMs, signal } = options
    const id = this.#nextId++
    return new Promise((resolve, reject) => {
      // Does nothing once the request is settled, because `#take` then returns undefined.
      const fail = (code: number, message: string) => this.#take(id)?.reject(new RpcCallError(code, message))
      const onAbort = () => fail(RpcError.Interrupted, `"${method}" aborted`)
      const onTimeout = () => fail(RpcError.Internal, `"${method}" timed out after ${timeoutMs}ms`)
      const timer = timeoutMs > 0 ? awakeTimeout(timeoutMs, onTimeout) : undefined
      signal?.addEventListener('abort', onAbort, { once: true })
      const cleanup = () => {
        timer?.cancel()
        signal?.removeEventListener('abort', onAbort)
      }
      // The entry must be in place before the next step: `onAbort` finds the request through it,
      // and so does an answer that arrives while the frame is being written.
      this.#pending.set(id, { method, resolve: resolve as PendingRequest['resolve'], reject, cleanup })
      // A signal that is already aborted fires no further event, so the listener above would wait
      // in vain.
      if (signal?.aborted) onAbort()
      else this.#send({ jsonrpc: '2.0', id, method, params })
    })
  }

  notify<M extends keyof DaemonNotifications>(method: M, params: DaemonNotifications[M]): void {
    this.#send({ jsonrpc: '2.0', method, params })
  }

  /** One handler a method; a later one takes the earlier one's place. Throw an `RpcCallError` to choose the code. */
  onRequest<M extends keyof DaemonRequests>(
    method: M,
    handler: (params: unknown) => DaemonRequests[M][1] | Promise<DaemonRequests[M][1]>,
  ): void {
    // Async, so that a handler that throws at once is answered in the same order as any other.
    this.#handlers.set(method, async params => handler(params))
  }

  onNotification(method: keyof HostNotifications, listener: NotificationListener): () => void {
    const listeners = this.#listeners.get(method) ?? new Set()
    this.#listeners.set(method, listeners.add(listener))
    // The set stays in the map even when its last listener has gone, which is why `#hear` asks for
    // its size and not just for its presence. As it is a set, a listener added twice is heard once
    // and removed by a single call.
    return () => listeners.delete(listener)
  }

  /** Gives up on requests that wait for an answer; returns how many. */
  cancelPending(reason: string, concerns: (method: string) => boolean = () => true): number {
    // Copied into an array first, since `#take` deletes from the map during the loop below.
    const cancelled = [...this.#pending].filter(([, { method }]) => concerns(method))
    for (const [id, { method }] of cancelled) {
      this.#take(id)?.reject(new RpcCallError(RpcError.Interrupted, `${method}: ${reason}`))
    }
    return cancelled.length
  }

  close(): void {
    this.#closed = true
    this.cancelPending('peer closed')
  }

  #receive(result: DecodeResult): void {
    if (!result.ok) {
      const { id, code, message, rawBytes } = result
      this.#log('warn', `dropping malformed frame: ${message}`, { rawBytes })
      // Without an id the sender could not match the answer to anything, so such a frame is only
      // logged.
      if (id !== undefined) this.#send({ jsonrpc: '2.0', id, error: { code, message } })
      return
    }
    switch (classify(result.frame)) {
      case 'request':
        // Not awaited, so a slow handler does not hold up the frames behind it. `#serve` turns a
        // handler's failure into an answer, so the promise can be dropped here.
        void this.#serve(result.frame as RpcRequest)
        break
      case 'notification':
        this.#hear(result.frame as RpcNotification)
        break
      case 'response':
        this.#settle(result.frame as RpcResponse)
    }
  }

  async #serve({ id, method, params }: RpcRequest): Promise<void> {
    const handler = this.#handlers.get(method)
    if (!handler) {
      this.#log('error', `unhandled inbound request method "${method}"`)
      const message = `agentd does not implement "${method}"`
      this.#send({ jsonrpc: '2.0', id, error: { code: RpcError.MethodNotFound, message } })
      return
    }
    // Encoding the result belongs inside the `try`: a result JSON cannot express, such as one that
    // contains itself, is then answered with an error and the caller is not left waiting. A failed
    // write is caught in `#write`, so it does not lead to a second answer.
    try {
      const result = await handler(params)
      // A frame without a result would be no answer, so a handler that gave nothing answers null.
      this.#write(encodeFrame({ jsonrpc: '2.0', id, result: result ?? null }))
    } catch (error) {
      this.#send({ jsonrpc: '2.0', id, error: errorBody(error) })
    }
  }

  #hear({ method, params }: RpcNotification): void {
    const listeners = this.#listeners.get(method)
    if (!listeners?.size) {
      this.#log('warn', `no listener for notification "${method}"`)
      return
    }
    // A listener removed during the round, before its turn, is skipped; one added during the round
    // is still called.
    for (const listener of listeners) {
      try {
        listener(params)
      } catch (error) {
        this.#log('error', `notification handler for "${method}" threw`, errMessage(error))
      }
    }
  }

  #settle({ id, result, error }: RpcResponse): void {
    const request = this.#take(id)
    // Also reached by an answer that comes after its request has timed out or been aborted.
    if (!request) this.#log('warn', `response for unknown request id ${id}`)
    else if (error) request.reject(new RpcCallError(error.code, error.message, error.data))
    else request.resolve(result)
  }

  #take(id: RpcId): PendingRequest | undefined {
    const request = this.#pending.get(id)
    this.#pending.delete(id)
    request?.cleanup()
    return request
  }

  #send(frame: RpcFrame): void {
    this.#write(encodeFrame(frame))
  }

  /**
   * A request whose frame could not be written stays pending until its time-out, its signal or
   * `cancelPending` ends it.
   */
  #write(text: string): void {
    try {
      this.#transport.write(text)
    } catch (error) {
      this.#log('error', 'transport write failed', errMessage(error))
    }
  }
}

function errorBody(error: unknown): RpcErrorBody {
  // A plain `Error('broken')` is answered with the internal code and its own message; an
  // `RpcCallError` keeps the code its handler chose.
  const code = error instanceof RpcCallError ? error.code : RpcError.Internal
  return { code, message: errMessage(error) }
}

function logToStandardError(level: string, message: string, detail?: unknown): void {
  // A refused line of four bytes reads `[agentd/rpc:warn] dropping malformed frame: not valid JSON
  // {"rawBytes":4}`.
  const suffix = detail === undefined ? '' : ` ${JSON.stringify(detail)}`
  process.stderr.write(`[agentd/rpc:${level}] ${message}${suffix}\n`)
}
