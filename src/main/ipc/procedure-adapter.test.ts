import { serialize } from 'superjson'
import { beforeEach, expect, test } from 'vitest'
import type { Page, PageEvents, Sender } from '../../platform/contract.ts'
import { Emitter } from '../../platform/emitter.ts'
import type { RuntimeHealth } from '../../shared/application.ts'
import type { ServerMessage } from '../../shared/procedure-messages.ts'
import { appRouter } from './app-router.ts'
import { attachProcedureAdapter } from './procedure-adapter.ts'
import { validateSender } from './validate-sender.ts'

class FakePage extends Emitter<PageEvents> {
  readonly id = 1
  destroyed = false
  readonly received: ServerMessage[] = []
  send = (_channel: string, message: unknown) => void this.received.push(message as ServerMessage)
}

let page: FakePage
let listeners: Set<(health: RuntimeHealth) => void>
let refused: string[]
let failures: string[]
let receive: (sender: Sender, message: unknown) => void
let detach: () => void

beforeEach(() => {
  page = new FakePage()
  listeners = new Set()
  refused = []
  failures = []
  const health: RuntimeHealth = { state: 'healthy', message: null }
  detach = attachProcedureAdapter({
    messages: {
      on: (_channel, listener) => {
        receive = listener
        return () => {}
      },
    },
    router: appRouter,
    createContext: ({ senderFrameUrl }) => ({
      senderFrameUrl,
      services: {
        system: {
          info: () => Promise.reject(new Error('/Users/a/secret is not readable')),
          runtimeHealth: async () => health,
          retryRuntime: async () => health,
          onRuntimeHealth: listener => {
            listeners.add(listener)
            return () => listeners.delete(listener)
          },
        },
      },
    }),
    validateSender: sender =>
      validateSender(sender, { isAppPage: candidate => candidate === asPage(page), origin: 'app://app' }),
    onSenderRejected: reason => refused.push(reason),
    onError: (error, path) => failures.push(`${path}: ${error.message}`),
  })
})

const asPage = (fake: FakePage) => fake as unknown as Page
const ours = { url: 'app://app/', top: true }
const send = (message: object, frame: Sender['frame'] = ours) =>
  receive({ page: asPage(page), frame }, message)
const call = (id: number, path: string, type = 'query', input: unknown = null) =>
  send({ kind: 'op', id, type, path, input })
const settled = () => new Promise(resolve => setTimeout(resolve, 5))
const kinds = () => page.received.map(message => `${message.id} ${message.kind}`)

test('a query is answered once, and only to the interface itself', async () => {
  call(1, 'system.runtimeHealth')
  await settled()
  const data = serialize({ state: 'healthy', message: null })
  expect(page.received).toEqual([
    { id: 1, kind: 'data', data },
    { id: 1, kind: 'complete' },
  ])

  const op = { kind: 'op', id: 2, type: 'query', path: 'system.runtimeHealth', input: null }
  send(op, null)
  send(op, { url: 'app://app/', top: false })
  send(op, { url: 'app://app.example/', top: true })
  receive({ page: asPage(new FakePage()), frame: ours }, op)
  send({ ...op, id: 1.5 })
  send({ ...op, path: 'x'.repeat(201) })
  await settled()
  expect(refused).toEqual(['no-frame', 'subframe', 'bad-origin', 'untrusted-webcontents'])
  expect(page.received).toHaveLength(2)
})

test('a failure reaches the page without its own text, and the log with it', async () => {
  call(1, 'system.info')
  call(2, 'system.nothing')
  await settled()
  expect(page.received).toMatchObject([
    { id: 2, kind: 'error', error: { data: { code: 'NOT_FOUND', path: 'system.nothing' } } },
    {
      id: 1,
      kind: 'error',
      error: {
        message: 'Something went wrong on this device. The details are in the local log.',
        data: { code: 'INTERNAL_SERVER_ERROR', httpStatus: 500, telemetryErrorId: 'unreported' },
      },
    },
  ])
  expect(failures).toContain('system.info: /Users/a/secret is not readable')
})

test('a subscription lives until it is cancelled, replaced or its page moves on', async () => {
  const watch = (id: number) => call(id, 'system.runtimeHealthWatch', 'subscription')
  watch(1)
  await settled()
  for (const listener of listeners) listener({ state: 'starting', message: null })
  await settled()
  expect(kinds()).toEqual(['1 started', '1 data', '1 data'])

  send({ kind: 'abort', id: 1 })
  await settled()
  watch(2)
  await settled()
  watch(2)
  await settled()
  expect(kinds().slice(3)).toEqual([
    '1 complete',
    '2 started',
    '2 data',
    // The one that was replaced ends; the one that took its place goes on.
    '2 complete',
    '2 started',
    '2 data',
  ])
  expect(listeners.size).toBe(1)

  page.raise('navigating', { sameDocument: true })
  await settled()
  expect(listeners.size).toBe(1)
  page.raise('navigating', { sameDocument: false })
  await settled()
  expect(listeners.size).toBe(0)
  watch(2)
  await settled()
  detach()
  await settled()
  // The next document's own requests bear the same ids: it hears nothing of those before it.
  expect(kinds().slice(9)).toEqual(['2 started', '2 data', '2 complete'])
  expect(listeners.size).toBe(0)
})
