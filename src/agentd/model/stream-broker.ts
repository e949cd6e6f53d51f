import { awakeTimeout } from '../../node/awake-timeout.ts'
import type { HostNotifications } from '../../shared/daemon/methods.ts'
import type { TurnFailure } from '../../shared/daemon/turn-failure.ts'
import { recordOf, stringOf } from '../lenient-json.ts'
import type { RpcPeer } from '../rpc-peer.ts'

const IDLE_TIMEOUT_MS = 180_000
/**
 * Frames that nobody has claimed after this long are dropped: their request was cancelled before its stream id
 * arrived.
 */
const UNCLAIMED_MS = 60_000
/** An ended stream may still have frames on their way; its id is remembered until so many others have ended. */
const ENDED_STREAMS = 512

/** The provider, or the main process before it, failed the request. */
export class ModelStreamError extends Error {
  override name = 'ModelStreamError'
  readonly failure: TurnFailure
  /** The provider's HTTP status. */
  readonly status: number | undefined

  constructor({ message, failure, status }: Omit<HostNotifications['model/stream/error'], 'streamId'>) {
    super(message)
    this.failure = failure
    this.status = status
  }
}

export interface ConsumeOptions {
  signal?: AbortSignal
  /** How long the stream may stay silent. */
  idleTimeoutMs?: number
}

type Frame = { type: 'event'; event: unknown } | { type: 'error'; error: ModelStreamError } | { type: 'end' }

type Consumer = (frame: Frame) => void

/** Brings the frames of each model stream to whoever consumes it, however early they arrive. */
export class ModelStreamBroker {
  readonly #consumers = new Map<string, Consumer>()
  readonly #unclaimed = new Map<string, { frames: Frame[]; expiry: NodeJS.Timeout }>()
  readonly #ended = new Set<string>()

  dispatchEvent(streamId: string, event: unknown): void {
    this.#dispatch(streamId, { type: 'event', event })
  }

  dispatchError(streamId: string, error: ModelStreamError): void {
    this.#dispatch(streamId, { type: 'error', error })
  }

  dispatchEnd(streamId: string): void {
    this.#dispatch(streamId, { type: 'end' })
  }

  /** Settles when the stream ends; fails when it fails, falls silent or is cancelled, or when `onEvent` throws. */
  consume(
    streamId: string,
    onEvent: (event: unknown) => void,
    { signal, idleTimeoutMs = IDLE_TIMEOUT_MS }: ConsumeOptions = {},
  ): Promise<void> {
    return new Promise((resolve, reject) => {
      const finish = (settle: () => void) => {
        idle.cancel()
        signal?.removeEventListener('abort', onAbort)
        this.#consumers.delete(streamId)
        this.#markEnded(streamId)
        settle()
      }
      const fail = (error: unknown) => finish(() => reject(error))
      const onAbort = () => fail(new Error(`model stream ${streamId} aborted`))
      const idle = awakeTimeout(idleTimeoutMs, () => fail(new Error(`model stream ${streamId} went idle`)))

      const waiting = this.#claim(streamId)
      if (signal?.aborted) return onAbort()
      signal?.addEventListener('abort', onAbort, { once: true })
      const consumer: Consumer = frame => {
        idle.restart()
        if (frame.type === 'end') finish(resolve)
        else if (frame.type === 'error') fail(frame.error)
        else {
          try {
            onEvent(frame.event)
          } catch (error) {
            fail(error)
          }
        }
      }
      this.#consumers.set(streamId, consumer)
      // Dispatched one by one, so that frames after the stream's end are dropped like any late frame.
      for (const frame of waiting) this.#dispatch(streamId, frame)
    })
  }

  #dispatch(streamId: string, frame: Frame): void {
    const consumer = this.#consumers.get(streamId)
    if (consumer) consumer(frame)
    else if (!this.#ended.has(streamId)) this.#keep(streamId, frame)
  }

  #keep(streamId: string, frame: Frame): void {
    const unclaimed = this.#unclaimed.get(streamId)
    if (unclaimed) {
      unclaimed.frames.push(frame)
      return
    }
    const expiry = setTimeout(() => {
      this.#unclaimed.delete(streamId)
      this.#markEnded(streamId)
    }, UNCLAIMED_MS)
    this.#unclaimed.set(streamId, { frames: [frame], expiry: expiry.unref() })
  }

  #claim(streamId: string): Frame[] {
    const unclaimed = this.#unclaimed.get(streamId)
    clearTimeout(unclaimed?.expiry)
    this.#unclaimed.delete(streamId)
    return unclaimed?.frames ?? []
  }

  #markEnded(streamId: string): void {
    this.#ended.add(streamId)
    const [oldest = ''] = this.#ended
    if (this.#ended.size > ENDED_STREAMS) this.#ended.delete(oldest)
  }
}

/** Feeds the main process's model stream notifications into a new broker. */
export function serveModelStreams(peer: RpcPeer): ModelStreamBroker {
  const broker = new ModelStreamBroker()
  peer.onNotification('model/stream/event', params => {
    const { streamId, event } = recordOf(params)
    broker.dispatchEvent(stringOf(streamId), event)
  })
  peer.onNotification('model/stream/error', params => {
    const { streamId, ...failure } = params as HostNotifications['model/stream/error']
    broker.dispatchError(streamId, new ModelStreamError(failure))
  })
  peer.onNotification('model/stream/end', params => broker.dispatchEnd(stringOf(recordOf(params).streamId)))
  return broker
}
