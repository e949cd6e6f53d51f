import { type AwakeTimeout, awakeTimeout } from '../../node/awake-timeout.ts'
import { BRAND } from '../../shared/brand.ts'
import type {
  ClientCapabilities,
  DaemonNotifications,
  DaemonRequests,
  HostNotifications,
  InitializeResult,
} from '../../shared/daemon/methods.ts'
import {
  classify,
  MAX_FRAME_BYTES,
  PROTOCOL_VERSION,
  RpcCallError,
  RpcError,
  type RpcErrorBody,
  type RpcFrame,
  type RpcId,
  type RpcNotification,
  type RpcRequest,
  type RpcResponse,
} from '../../shared/daemon/rpc.ts'
import { redactForLog } from '../log/redact.ts'
import type { AgentLog } from './agent-log.ts'
import { type AgentdTransport, AgentdUnavailableError } from './agentd-transport.ts'
import { CLIENT_CAPABILITIES, type HostHandlers, missingCapabilityHandlers } from './client-capabilities.ts'

const DEFAULT_REQUEST_TIMEOUT_MS = 120_000

interface ClientInfo {
  name: string
  version: string
}

export interface AgentdClientOptions {
  /** Everything the daemon may ask of us; there is no other way to add to it. */
  handlers: HostHandlers
  capabilities?: ClientCapabilities
  clientInfo?: ClientInfo
  requestTimeoutMs?: number
  log?: AgentLog
}

interface PendingRequest {
  resolve: (result: unknown) => void
  reject: (error: unknown) => void
  timer: AwakeTimeout
}

type Listener = (params: never) => void

/**
 * The main process's end of the link to the daemon. It outlives every daemon: each new one is attached in place of
 * the last, and listeners and handlers serve it unchanged.
 */
export class AgentdClient {
  readonly #handlers: ReadonlyMap<string, (params: never) => unknown>
  readonly #capabilities: ClientCapabilities
  readonly #clientInfo: ClientInfo
  readonly #requestTimeoutMs: number
  readonly #log: AgentLog
  // Ids go on counting from one daemon to the next, so a late answer never meets a newer request.
  #nextId = 1
  readonly #pending = new Map<RpcId, PendingRequest>()
  readonly #listeners = new Map<string, Set<Listener>>()
  #transport: AgentdTransport | undefined
  #initializeResult: InitializeResult | undefined

  constructor(options: AgentdClientOptions) {
    this.#capabilities = options.capabilities ?? CLIENT_CAPABILITIES
    const missing = missingCapabilityHandlers(this.#capabilities, options.handlers)
    if (missing.length > 0) {
      throw new Error(
        `agentd client declares capabilities it cannot honour; missing handlers for: ${missing.join(', ')}`,
      )
    }
    this.#handlers = new Map(Object.entries(options.handlers))
    this.#clientInfo = options.clientInfo ?? { name: BRAND.name, version: '0.1.0' }
    this.#requestTimeoutMs = options.requestTimeoutMs ?? DEFAULT_REQUEST_TIMEOUT_MS
    this.#log = options.log ?? (() => {})
  }

  get connected(): boolean {
    return this.#transport !== undefined
  }

  /** What the daemon said of itself; absent while there is none. */
  get handshake(): InitializeResult | undefined {
    return this.#initializeResult
  }

  attach(transport: AgentdTransport): void {
    this.detach(new AgentdUnavailableError('replaced by a new agentd process'))
    this.#transport = transport
    transport.onLine(line => this.#receive(line, transport))
    transport.onClose(() => {
      if (this.#transport === transport) this.detach(new AgentdUnavailableError('agentd pipe closed'))
    })
  }

  detach(reason: Error = new AgentdUnavailableError()): void {
    const transport = this.#transport
    this.#transport = undefined
    this.#initializeResult = undefined
    for (const id of [...this.#pending.keys()]) this.#take(id)?.reject(reason)
    transport?.close()
  }

  async initialize(timeoutMs?: number): Promise<InitializeResult> {
    const params = { clientInfo: this.#clientInfo, capabilities: this.#capabilities }
    const answer = await this.request('initialize', params, timeoutMs)
    if (answer.protocolVersion !== PROTOCOL_VERSION) {
      this.#log({
        event: 'agentd_protocol_mismatch',
        expected: PROTOCOL_VERSION,
        received: answer.protocolVersion,
      })
    }
    this.#initializeResult = answer
    this.notifyServer('initialized', {})
    return answer
  }

  request<M extends keyof DaemonRequests>(
    method: M,
    params: DaemonRequests[M][0],
    timeoutMs: number = this.#requestTimeoutMs,
  ): Promise<DaemonRequests[M][1]> {
    const transport = this.#transport
    if (!transport) return Promise.reject(new AgentdUnavailableError())
    const id = this.#nextId++
    return new Promise((resolve, reject) => {
      const timer = awakeTimeout(timeoutMs, () => {
        const message = `agentd did not answer ${method} in time`
        this.#take(id)?.reject(new RpcCallError(RpcError.Internal, message))
      })
      this.#pending.set(id, { resolve: resolve as PendingRequest['resolve'], reject, timer })
      try {
        transport.write(encode({ jsonrpc: '2.0', id, method, params }))
      } catch (error) {
        this.#take(id)?.reject(error)
      }
    })
  }

  /** Never fails its caller: without a daemon there is nobody to tell. */
  notifyServer<M extends keyof HostNotifications>(method: M, params: HostNotifications[M]): void {
    const transport = this.#transport
    if (!transport) return
    try {
      transport.write(encode({ jsonrpc: '2.0', method, params }))
    } catch (error) {
      this.#log({ event: 'agentd_notification_not_sent', method, error: redactForLog(error) })
    }
  }

  on<M extends keyof DaemonNotifications>(
    method: M,
    listener: (params: DaemonNotifications[M]) => void,
  ): () => void {
    const listeners = this.#listeners.get(method) ?? new Set()
    this.#listeners.set(method, listeners.add(listener))
    return () => listeners.delete(listener)
  }

  #receive(line: string, transport: AgentdTransport): void {
    const frame = parseFrame(line)
    if (!frame) {
      this.#log({ event: 'agentd_unreadable_frame', length: line.length })
      return
    }
    switch (classify(frame)) {
      case 'request':
        void this.#dispatchRequest(frame as RpcRequest, transport)
        break
      case 'notification':
        this.#dispatchNotification(frame as RpcNotification)
        break
      case 'response':
        this.#dispatchResponse(frame as RpcResponse)
    }
  }

  /** Replies on the transport that the request came from: a restarted daemon counts its ids from 1 again. */
  async #dispatchRequest({ id, method, params }: RpcRequest, transport: AgentdTransport): Promise<void> {
    const handler = this.#handlers.get(method)
    if (!handler) {
      this.#log({ event: 'agentd_unknown_server_request', method })
      const message = `this client does not implement ${method}`
      post(transport, encode({ jsonrpc: '2.0', id, error: { code: RpcError.MethodNotFound, message } }))
      return
    }
    let answer: string
    try {
      const result = await handler(params as never)
      // A frame without a result would be no answer, so a handler that gave nothing answers null.
      answer = encode({ jsonrpc: '2.0', id, result: result ?? null })
    } catch (error) {
      answer = encode({ jsonrpc: '2.0', id, error: this.#errorBody(method, error) })
    }
    post(transport, answer)
  }

  #errorBody(method: string, error: unknown): RpcErrorBody {
    if (error instanceof RpcCallError) {
      return { code: error.code, message: error.message, data: error.data }
    }
    this.#log({ event: 'agentd_server_request_failed', method, error: redactForLog(error) })
    return { code: RpcError.Internal, message: 'the client failed to handle this request' }
  }

  #dispatchNotification({ method, params }: RpcNotification): void {
    for (const listener of this.#listeners.get(method) ?? []) {
      try {
        listener(params as never)
      } catch (error) {
        this.#log({ event: 'agentd_notification_listener_failed', method, error: redactForLog(error) })
      }
    }
  }

  #dispatchResponse({ id, result, error }: RpcResponse): void {
    const request = this.#take(id)
    if (error) request?.reject(new RpcCallError(error.code, error.message))
    else request?.resolve(result)
  }

  #take(id: RpcId): PendingRequest | undefined {
    const request = this.#pending.get(id)
    this.#pending.delete(id)
    request?.timer.cancel()
    return request
  }
}

/** Throws for a frame that the daemon would drop, so that the caller fails now and not at its time-out. */
function encode(frame: RpcFrame): string {
  const line = JSON.stringify(frame)
  if (Buffer.byteLength(line) <= MAX_FRAME_BYTES) return line
  throw new RpcCallError(RpcError.InvalidRequest, 'This is more than the agent runtime can take at once.')
}

function parseFrame(line: string): RpcFrame | undefined {
  try {
    const value = JSON.parse(line)
    return typeof value === 'object' && value !== null ? value : undefined
  } catch {
    // An unreadable frame has no id, so no error can be sent back for it.
    return undefined
  }
}

function post(transport: AgentdTransport, line: string): void {
  try {
    transport.write(line)
  } catch {
    // The daemon is gone, and with it whoever waited for this.
  }
}
