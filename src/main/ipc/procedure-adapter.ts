import {
  type AnyTRPCRouter,
  callTRPCProcedure,
  getTRPCErrorFromUnknown,
  getTRPCErrorShape,
} from '@trpc/server'
import { deserialize, type SuperJSONResult, serialize } from 'superjson'
import type { Messages, Page, Sender } from '../../platform/contract.ts'
import {
  type ClientMessage,
  isClientMessage,
  PROCEDURE_CHANNEL,
  PROCEDURE_REPLY_CHANNEL,
  type ProcedureError,
  type ServerAnswer,
  type ServerMessage,
} from '../../shared/ipc/procedure-messages.ts'
import type { SenderVerdict } from '../windows/index.ts'
import type { ContextFactory, ProcedureContext } from './procedure-context.ts'

export interface ProcedureAdapterOptions {
  messages: Pick<Messages, 'on'>
  router: AnyTRPCRouter
  createContext: ContextFactory
  validateSender: (sender: Sender) => SenderVerdict
  onSenderRejected: () => void
  /** Told of every failure, also of those whose text the page never sees. */
  onError: (error: Error, path: string) => void
}

type Operation = Extract<ClientMessage, { kind: 'op' }>
type Requests = Map<number, AbortController>

/** The abort reason for requests of a page that has gone; they get no reply. */
const PAGE_LEFT = Symbol('page left')

/** Answers the pages' procedure calls; returns the function that cancels them all and stops. */
export function attachProcedureAdapter(options: ProcedureAdapterOptions): () => void {
  const pages = new Map<number, { requests: Requests; release: () => void }>()

  const stopListening = options.messages.on(PROCEDURE_CHANNEL, (sender, message) => {
    const verdict = options.validateSender(sender)
    if (!verdict.ok) {
      options.onSenderRejected()
      return
    }
    if (!isClientMessage(message)) return
    const requests = requestsOf(sender.page)
    // A page that uses an id again has given the earlier request up.
    requests.get(message.id)?.abort()
    requests.delete(message.id)
    if (message.kind === 'abort') return

    const controller = new AbortController()
    requests.set(message.id, controller)
    const context = () => options.createContext({ senderFrameUrl: verdict.frameUrl })
    void answer(options, sender.page, message, context, controller.signal).finally(() => {
      if (requests.get(message.id) === controller) requests.delete(message.id)
    })
  })

  function requestsOf(page: Page): Requests {
    const known = pages.get(page.id)
    if (known) return known.requests
    const requests: Requests = new Map()
    const cancelAll = (reason?: unknown) => {
      for (const controller of requests.values()) controller.abort(reason)
      requests.clear()
    }
    const unsubscribes = [
      page.on('navigating', ({ sameDocument }) => sameDocument || cancelAll(PAGE_LEFT)),
      // Again on arrival: the old document can still send requests while the new one loads.
      page.on('arrived', () => cancelAll(PAGE_LEFT)),
      page.on('gone', () => cancelAll(PAGE_LEFT)),
      page.on('destroyed', () => {
        cancelAll(PAGE_LEFT)
        pages.delete(page.id)
      }),
    ]
    const release = () => {
      cancelAll()
      for (const unsubscribe of unsubscribes) unsubscribe()
    }
    pages.set(page.id, { requests, release })
    return requests
  }

  return () => {
    stopListening()
    for (const { release } of pages.values()) release()
    pages.clear()
  }
}

async function answer(
  { router, onError }: ProcedureAdapterOptions,
  page: Page,
  { id, type, path, input }: Operation,
  createContext: () => ProcedureContext,
  signal: AbortSignal,
): Promise<void> {
  const reply = (answer: ServerAnswer) => {
    // A reply would reach the page's next document, which counts its ids from 1 again.
    if (page.destroyed || signal.reason === PAGE_LEFT) return
    page.send(PROCEDURE_REPLY_CHANNEL, { id, ...answer } satisfies ServerMessage)
  }
  let ctx: ProcedureContext | undefined
  try {
    ctx = createContext()
    const getRawInput = async () => (input === null ? undefined : deserialize(input as SuperJSONResult))
    const result = await callTRPCProcedure({ router, path, type, ctx, signal, getRawInput, batchIndex: 0 })
    if (type === 'subscription') {
      const values: AsyncIterable<unknown> = result[Symbol.asyncIterator]() // throws before "started" is sent
      reply({ kind: 'started' })
      for await (const value of values) {
        if (signal.aborted || page.destroyed) break
        reply({ kind: 'data', data: serialize(value) })
      }
    } else if (!signal.aborted) {
      reply({ kind: 'data', data: serialize(result) })
    }
    reply({ kind: 'complete' })
  } catch (thrown) {
    if (signal.aborted) {
      reply({ kind: 'complete' })
      return
    }
    const error = getTRPCErrorFromUnknown(thrown)
    onError(error, path)
    const shape = getTRPCErrorShape({ config: router._def._config, error, type, path, input: undefined, ctx })
    reply({ kind: 'error', error: shape as unknown as ProcedureError })
  }
}
