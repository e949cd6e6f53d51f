import type { RpcPeer } from '../rpc-peer.ts'

/** The provider, or the main process before it, failed the request. */
export class ModelStreamError extends Error {
  override name = 'ModelStreamError'
  /** The provider's HTTP status. */
  readonly status: number | undefined

  constructor(message: string, status?: number) {
    super(message)
    this.status = status
  }
}

export interface ConsumeOptions {
  signal?: AbortSignal
  /** How long a stream may stay silent. */
  idleTimeoutMs?: number
}

/** Brings the frames of each model stream to whoever consumes it, however early they arrive. */
export class ModelStreamBroker {
  dispatchEvent(_streamId: string, _event: unknown): void {}
  dispatchError(_streamId: string, _message: string, _status?: number): void {}
  dispatchEnd(_streamId: string): void {}
  /** Settles when the stream ends; fails when it fails, falls silent or is cancelled, or when `onEvent` throws. */
  async consume(
    _streamId: string,
    _onEvent: (event: unknown) => void,
    _options: ConsumeOptions = {},
  ): Promise<void> {}
}

/** Registers the main process's notifications of model streams. */
export function serveModelStreams(_peer: RpcPeer): ModelStreamBroker {
  return new ModelStreamBroker()
}
