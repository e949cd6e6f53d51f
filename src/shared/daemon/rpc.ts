/** The vocabulary of the link between the main process and the daemon: JSON-RPC 2.0, one frame for each message. */
export const PROTOCOL_VERSION = '2.0'
/** The daemon drops a longer frame without reading its id, so whoever sent it would wait for an answer in vain. */
export const MAX_FRAME_BYTES = 16 * 1024 * 1024

export const RpcError = {
  ParseError: -32700,
  InvalidRequest: -32600,
  MethodNotFound: -32601,
  InvalidParams: -32602,
  Internal: -32603,
  ThreadNotFound: -32002,
  TurnAlreadyRunning: -32003,
  Interrupted: -32004,
  PolicyDenied: -32005,
  SpendCapExceeded: -32006,
} as const
export type RpcErrorCode = (typeof RpcError)[keyof typeof RpcError]

/** A failed call. Handlers throw it to choose the code of their error reply; requests reject with it. */
export class RpcCallError extends Error {
  override readonly name = 'RpcCallError'
  readonly code: number
  readonly data?: unknown

  constructor(code: number, message: string, data?: unknown) {
    super(message)
    this.code = code
    if (data !== undefined) this.data = data
  }

  get isMethodNotFound(): boolean {
    return this.code === RpcError.MethodNotFound
  }
}

export type RpcId = number | string | null
export interface RpcRequest {
  jsonrpc: '2.0'
  id: RpcId
  method: string
  params?: unknown
}
export interface RpcNotification {
  jsonrpc: '2.0'
  method: string
  params?: unknown
}
export interface RpcErrorBody {
  code: number
  message: string
  data?: unknown
}
export interface RpcResponse {
  jsonrpc: '2.0'
  id: RpcId
  result?: unknown
  error?: RpcErrorBody | null
}
export type RpcFrame = RpcRequest | RpcNotification | RpcResponse

/** Looks only at which members are present; the decoder has checked their values. */
export function classify(frame: object): 'request' | 'notification' | 'response' {
  if (!('method' in frame)) return 'response'
  return 'id' in frame ? 'request' : 'notification'
}
