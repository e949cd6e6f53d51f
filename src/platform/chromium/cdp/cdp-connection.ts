import type { Readable, Writable } from 'node:stream'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'
import { Emitter } from '../../emitter.ts'
import { fault } from '../../fault.ts'

type Commands = ProtocolMapping.Commands
type CdpEvents = { [N in keyof ProtocolMapping.Events]: ProtocolMapping.Events[N][0] }

/** A DevTools session: with the browser as a whole, or with one page or frame of it. */
export interface CdpSession {
  /** Fails with CLOSED once the session is detached, and otherwise with FAILED and the engine's own message. */
  send<M extends keyof Commands>(
    method: M,
    ...params: Commands[M]['paramsType']
  ): Promise<Commands[M]['returnType']>
  /** Returns the function that unsubscribes. */
  on<N extends keyof CdpEvents>(name: N, listener: (event: CdpEvents[N]) => void): () => void
}

export interface CdpConnection extends CdpSession {
  /** The session with an attached target, by the `sessionId` that the engine gave. */
  session(id: string): CdpSession
  /** Resolves when the engine has closed the pipe; never rejects. */
  readonly closed: Promise<void>
}

interface CdpMessage {
  id?: number
  method?: string
  params?: unknown
  result?: unknown
  error?: { code: number; message: string }
  sessionId?: string
}

interface PendingCommand {
  session: string
  resolve: (result: never) => void
  reject: (error: Error) => void
}

const SESSION_GONE = -32_001

/**
 * A client for the Chrome DevTools Protocol over `--remote-debugging-pipe`: JSON messages, each ended by a NUL byte.
 * All sessions share the one pipe and are told apart by the `sessionId` of each message.
 */
export function connectCdp(output: Writable, input: Readable): CdpConnection {
  const pending = new Map<number, PendingCommand>()
  /** By session id; that of the browser itself is "". */
  const emitters = new Map<string, Emitter<CdpEvents>>()
  let lastId = 0
  let open = true
  let pieces: Buffer[] = []

  const session = (id: string): CdpSession => ({
    send(method, ...[params]) {
      if (!open) return Promise.reject(closedFault())
      return new Promise((resolve, reject) => {
        const message = { id: ++lastId, method, params, ...(id && { sessionId: id }) }
        pending.set(lastId, { session: id, resolve, reject })
        output.write(`${JSON.stringify(message)}\0`)
      })
    },
    on(name, listener) {
      const emitter = emitters.get(id) ?? new Emitter<CdpEvents>()
      emitters.set(id, emitter)
      return emitter.on(name, listener)
    },
  })

  const dispatch = (message: CdpMessage) => {
    if (message.id !== undefined) {
      const request = pending.get(message.id)
      pending.delete(message.id)
      if (message.error?.code === SESSION_GONE) request?.reject(closedFault())
      else if (message.error) request?.reject(fault('FAILED', message.error.message))
      else request?.resolve(message.result as never)
      return
    }
    emitters.get(message.sessionId ?? '')?.raise(message.method as keyof CdpEvents, message.params as never)
    if (message.method === 'Target.detachedFromTarget') {
      const { sessionId } = message.params as { sessionId: string }
      rejectPending(sessionId)
      emitters.delete(sessionId)
    }
  }

  /** Rejects the commands that a detached session will never answer; without an id, those of every session. */
  const rejectPending = (gone?: string) => {
    for (const [id, request] of pending) {
      if (gone !== undefined && request.session !== gone) continue
      pending.delete(id)
      request.reject(closedFault())
    }
  }

  input.on('data', (chunk: Buffer) => {
    // Only new bytes are searched: a message of many megabytes comes in hundreds of pieces.
    let start = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      pieces.push(chunk.subarray(start, end))
      const text = pieces.length === 1 ? chunk.toString('utf8', start, end) : Buffer.concat(pieces).toString()
      pieces = []
      start = end + 1
      dispatch(JSON.parse(text))
    }
    if (start < chunk.length) pieces.push(chunk.subarray(start))
  })

  const closed = new Promise<void>(resolve => {
    const end = () => {
      open = false
      rejectPending()
      resolve()
    }
    input.once('close', end)
    // Writing to an engine that has just exited raises an error here. It means the same as a closed pipe.
    input.on('error', end)
    output.on('error', end)
  })

  return { ...session(''), session, closed }
}

const closedFault = () => fault('CLOSED', 'The web engine has closed this page.')
