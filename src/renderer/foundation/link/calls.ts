/*
 * Carries typed calls and subscriptions from the page to the main process over the bridge.
 * `exchange` does the shared work: it sends an operation under a new id and passes on the replies
 * that bear it. `callPath` turns the first reply that settles the call into a promise, with a time
 * limit for most paths, while `subscribePath` passes on values until the stream ends or the caller
 * stops it.
 */
import { deserialize, type SuperJSONResult, serialize } from 'superjson'
import type { PageBridge } from '../../../shared/ipc/page-bridge.ts'
import type { ProcedureError, ProcedureType } from '../../../shared/ipc/procedure-messages.ts'
import { getBridge } from './bridge.ts'
import type { InputArguments, InputOf, OutputOf, Path } from './procedure-types.ts'

export const NO_BRIDGE_MESSAGE =
  'The desktop bridge is unavailable, so this request cannot reach the main process.'
const CALL_CANCELLED_MESSAGE = 'The request was cancelled before it finished. Try again.'
/** @internal Exported for tests. */
export const CALL_PATH_TIMEOUT_MS = 120_000

/** These wait for the person in a dialog, or work for as long as there is data: they never time out. */
const UNTIMED_PATHS: ReadonlySet<Path> = new Set([
  'system.chooseWorkspace',
  'artifacts.pickAttachments',
  'artifacts.export',
  'conversations.exportMarkdown',
  'data.exportAll',
  'data.purgeAll',
])

/** A call that failed; its message may be shown to the person. */
export class ProcedureClientError extends Error {
  override readonly name = 'ProcedureClientError'
  /**
   * Like `data`, set only when the main process replied with an error; a missing bridge, a
   * cancellation or a timeout leaves both undefined.
   */
  readonly code?: number
  readonly data?: ProcedureError['data']

  constructor(message: string, reply?: ProcedureError) {
    super(message)
    this.code = reply?.code
    this.data = reply?.data
  }
}

export interface Observer<T> {
  next: (value: T) => void
  error?: (error: ProcedureClientError) => void
  complete?: () => void
}

/**
 * Shared by calls and subscriptions, so that no two operations of this page have the same id. The
 * first is 1.
 */
let nextMessageId = 0

export function queryPath<P extends Path<'query'>>(path: P, ...[input]: InputArguments<P>) {
  return callPath<OutputOf<P>>('query', path, input)
}

export function mutatePath<P extends Path<'mutation'>>(path: P, ...[input]: InputArguments<P>) {
  return callPath<OutputOf<P>>('mutation', path, input)
}

function callPath<T>(type: 'query' | 'mutation', path: Path, input: unknown): Promise<T> {
  const bridge = getBridge()
  if (!bridge?.procedures) return Promise.reject(new ProcedureClientError(NO_BRIDGE_MESSAGE))
  return new Promise((resolve, reject) => {
    // The handlers use `operation`, `timer` and `end`, which exist only after `exchange` has
    // returned. The bridge must therefore deliver replies later, not from within `send`.
    const operation = exchange<T>(bridge, type, path, input, {
      next(value) {
        end()
        resolve(value)
      },
      error(error) {
        end()
        reject(error)
      },
      complete() {
        end()
        reject(new ProcedureClientError(CALL_CANCELLED_MESSAGE))
      },
    })
    // Stops listening, so a late reply is ignored. No abort is sent, so a mutation that timed out
    // may still have been carried out.
    const giveUp = () => {
      operation.detach()
      const seconds = CALL_PATH_TIMEOUT_MS / 1000
      const message = `The main process did not answer ${path} within ${seconds} seconds. Try again.`
      reject(new ProcedureClientError(message))
    }
    const timer = UNTIMED_PATHS.has(path) ? undefined : setTimeout(giveUp, CALL_PATH_TIMEOUT_MS)
    const end = () => {
      clearTimeout(timer)
      operation.detach()
    }
  })
}

/** Subscribes until the stream ends or the returned function is called. `followPath` also reconnects. */
export function subscribePath<P extends Path<'subscription'>>(
  path: P,
  input: InputOf<P>,
  observer: Observer<OutputOf<P>>,
): () => void {
  const bridge = getBridge()
  if (!bridge?.procedures) {
    // Reported before this function returns, so the observer must be ready for an error at once.
    observer.error?.(new ProcedureClientError(NO_BRIDGE_MESSAGE))
    return () => {}
  }
  let ended = false
  const { id, detach } = exchange<OutputOf<P>>(bridge, 'subscription', path, input, {
    next: observer.next,
    error(error) {
      ended = true
      observer.error?.(error)
    },
    complete() {
      ended = true
      observer.complete?.()
    },
  })
  return () => {
    // After an end or an earlier stop there is nothing left to abort, so calling this again does
    // nothing.
    if (ended) return
    ended = true
    detach()
    bridge.procedures.send({ kind: 'abort', id })
  }
}

/** Sends one operation and hands on what comes back for it, up to its end. */
function exchange<T>(
  { procedures }: PageBridge,
  type: ProcedureType,
  path: string,
  input: unknown,
  observer: Required<Observer<T>>,
): { id: number; detach: () => void } {
  const id = ++nextMessageId
  // Listens before sending, so that no reply can be missed.
  const detach = procedures.onMessage(message => {
    // Each listener hears the replies to all operations and must pick out its own.
    if (message.id !== id) return
    switch (message.kind) {
      case 'started':
        return
      case 'data':
        // Keeps listening, since a subscription may bring more values; a call detaches itself
        // after its first.
        return observer.next(deserialize<T>(message.data as SuperJSONResult))
      case 'error':
        // Detaches before telling the observer, so nothing more can arrive once it has heard of
        // the end.
        detach()
        return observer.error(new ProcedureClientError(message.error.message, message.error))
      case 'complete':
        detach()
        return observer.complete()
    }
  })
  // A missing input travels as plain null, not as a serialized undefined.
  procedures.send({ kind: 'op', id, type, path, input: input === undefined ? null : serialize(input) })
  return { id, detach }
}
