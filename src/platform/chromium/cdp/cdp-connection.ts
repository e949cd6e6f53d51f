import type { Readable, Writable } from 'node:stream'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'
import { Emitter } from '../../emitter.ts'
import { fault } from '../../fault.ts'

type Commands = ProtocolMapping.Commands
type Notices = { [N in keyof ProtocolMapping.Events]: ProtocolMapping.Events[N][0] }

/** One end point of the engine that takes commands: the engine itself, or one page of it. */
export interface Session {
  /** Fails with CLOSED once the end point is gone, with FAILED and the engine's own text otherwise. */
  send<M extends keyof Commands>(
    method: M,
    ...params: Commands[M]['paramsType']
  ): Promise<Commands[M]['returnType']>
  /** Answers the remover. */
  on<N extends keyof Notices>(name: N, listener: (notice: Notices[N]) => void): () => void
}

export interface Pipe extends Session {
  /** The end point of one attached target, by the `sessionId` that the engine gave. */
  session(id: string): Session
  /** Settles when the engine closed its end; never fails. */
  readonly closed: Promise<void>
}

interface Frame {
  id?: number
  method?: string
  params?: unknown
  result?: unknown
  error?: { code: number; message: string }
  sessionId?: string
}

interface Waiting {
  session: string
  resolve: (result: never) => void
  reject: (error: Error) => void
}

const SESSION_GONE = -32_001

export function openPipe(output: Writable, input: Readable): Pipe {
  const waiting = new Map<number, Waiting>()
  /** By end point; the engine's own is "". */
  const notices = new Map<string, Emitter<Notices>>()
  let lastId = 0
  let open = true
  let pieces: Buffer[] = []

  const session = (id: string): Session => ({
    send(method, ...[params]) {
      if (!open) return Promise.reject(closedFault())
      return new Promise((resolve, reject) => {
        const frame = { id: ++lastId, method, params, ...(id && { sessionId: id }) }
        waiting.set(lastId, { session: id, resolve, reject })
        output.write(`${JSON.stringify(frame)}\0`)
      })
    },
    on(name, listener) {
      const ours = notices.get(id) ?? new Emitter<Notices>()
      notices.set(id, ours)
      return ours.on(name, listener)
    },
  })

  const take = (frame: Frame) => {
    if (frame.id !== undefined) {
      const request = waiting.get(frame.id)
      waiting.delete(frame.id)
      if (frame.error?.code === SESSION_GONE) request?.reject(closedFault())
      else if (frame.error) request?.reject(fault('FAILED', frame.error.message))
      else request?.resolve(frame.result as never)
      return
    }
    notices.get(frame.sessionId ?? '')?.raise(frame.method as keyof Notices, frame.params as never)
    if (frame.method === 'Target.detachedFromTarget') {
      const { sessionId } = frame.params as { sessionId: string }
      forget(sessionId)
      notices.delete(sessionId)
    }
  }

  /** What was asked of an end point that is gone is never answered. */
  const forget = (gone?: string) => {
    for (const [id, request] of waiting) {
      if (gone !== undefined && request.session !== gone) continue
      waiting.delete(id)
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
      take(JSON.parse(text))
    }
    if (start < chunk.length) pieces.push(chunk.subarray(start))
  })

  const closed = new Promise<void>(resolve => {
    const end = () => {
      open = false
      forget()
      resolve()
    }
    input.once('close', end)
    // Writing to an engine that just ended fails here; its answers fail through `closed`.
    input.on('error', end)
    output.on('error', end)
  })

  return { ...session(''), session, closed }
}

const closedFault = () => fault('CLOSED', 'The web engine has closed this page.')
