/*
 * Drives the procedure adapter from end to end: messages go in as if from a page, and the replies
 * are read back from the calls that the platform in memory recorded. Services are stubs whose
 * methods a test replaces to make them fail or emit. Since an operation is answered
 * asynchronously, a test sends, waits for the event loop to settle and only then looks. The log is
 * a real file in a temporary folder, shared by the tests here.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { TRPCError } from '@trpc/server'
import { serialize } from 'superjson'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { Sender } from '../../platform/contract.ts'
import { fakePlatform } from '../../platform/fake.ts'
import type { RuntimeHealth } from '../../shared/application.ts'
import { PROCEDURE_CHANNEL, type ServerMessage } from '../../shared/ipc/procedure-messages.ts'
import { DISK_FULL, READ_ONLY } from '../../shared/ipc/storage-failures.ts'
import { flushLogs, initLogging } from '../log/index.ts'
import { createAppUrlCheck, createSenderValidator, WindowRegistry } from '../windows/index.ts'
import { installIpc } from './install-ipc.ts'
import { createCollaboratorsStub } from './stubs/collaborators.fixture.ts'

const folder = mkdtempSync(join(tmpdir(), 'orvo-ipc-'))
const log = join(folder, 'main.log')
beforeAll(() => initLogging({ file: log }))
afterAll(() => rmSync(folder, { recursive: true }))

const ours = { url: 'app://app/', top: true }

/** The interface's page on a platform in memory, and all that it is told. */
function openPage() {
  const platform = fakePlatform()
  const page = platform.profiles.app.newPage()
  const stubs = createCollaboratorsStub()
  const { services } = stubs
  const telemetry = { event: vi.fn(), mintErrorId: () => 'e1' }
  const windowRegistry = new WindowRegistry()
  // Senders are checked against this registry, so only this page counts as the interface; a second
  // page of the same profile is refused.
  windowRegistry.registerView('main', { page, setBounds() {}, setInUse() {} })
  const detach = installIpc(platform, createSenderValidator(windowRegistry, createAppUrlCheck(true)), {
    ...stubs,
    telemetry,
  })
  const send = (message: object, sender: Sender = { page, frame: ours }) =>
    platform.messages.receive(PROCEDURE_CHANNEL, sender, message)
  return {
    platform,
    page,
    services,
    telemetry,
    detach,
    send,
    call: (id: number, path: string, type = 'query', input: unknown = null) =>
      send({ kind: 'op', id, type, path, input }),
    // Recorded calls are tuples with the name first and the message third. Other platform calls
    // are left out, and the order of sending is kept.
    received: () =>
      platform.calls.flatMap(([name, , message]) => (name === 'page.send' ? [message as ServerMessage] : [])),
  }
}
/** Turns of the event loop rather than time, which a busy machine may not have. */
async function settled(): Promise<void> {
  for (let turn = 0; turn < 20; turn++) await new Promise(resolve => setImmediate(resolve))
}

test('a query is answered once, and only to the interface itself', async () => {
  const { platform, page, telemetry, call, send, received } = openPage()
  call(1, 'system.runtimeHealth')
  await settled()
  const data = serialize({ state: 'healthy', message: null })
  expect(received()).toEqual([
    { id: 1, kind: 'data', data },
    { id: 1, kind: 'complete' },
  ])

  // Four senders are refused in turn: one without a frame, one in a frame that is not the top one,
  // one at another address, and one whose page was never registered. Each adds one telemetry
  // event.
  const op = { kind: 'op', id: 2, type: 'query', path: 'system.runtimeHealth', input: null }
  send(op, { page, frame: null })
  send(op, { page, frame: { url: 'app://app/', top: false } })
  send(op, { page, frame: { url: 'app://app.example/', top: true } })
  send(op, { page: platform.profiles.app.newPage(), frame: ours })
  expect(telemetry.event.mock.calls).toEqual(Array(4).fill(['ipc_sender_rejected']))
  // These come from the right sender but are malformed: a fractional id and a path of 201
  // characters. They get no reply at all, not even an error, so the count stays at the two answers
  // to the first query.
  send({ ...op, id: 1.5 })
  send({ ...op, path: 'x'.repeat(201) })
  await settled()
  expect(received()).toHaveLength(2)
})

test.each([
  ["ENOSPC: no space left on device, write '/Users/a/secret'", DISK_FULL],
  ['database or disk is full', DISK_FULL],
  ['attempt to write a readonly database', READ_ONLY],
])('a write that the storage refuses is explained: %s', async (failure, message) => {
  const { services, call, received } = openPage()
  // The installed router holds this same services object, so replacing a method after installation
  // still takes effect.
  services.system.info = () => Promise.reject(new Error(failure))
  call(1, 'system.info')
  await settled()
  expect(received().at(-1)).toMatchObject({ error: { message } })
})

test('a failure reaches the page without its own text, unless it was written for the person', async () => {
  const { services, telemetry, call, received } = openPage()
  services.system.info = () => Promise.reject(new Error('/Users/a/secret is not readable'))
  services.data.exportAll = () =>
    Promise.reject(new TRPCError({ code: 'CONFLICT', message: 'A task is running.' }))
  const answered = async (path: string, type?: string, input?: unknown) => {
    call(1, path, type, input)
    await settled()
    return received().at(-1)
  }
  // The numeric code is left open; the named code, the status, the path and the error id are
  // compared exactly.
  const error = (message: string, code: string, httpStatus: number, path: string) => ({
    id: 1,
    kind: 'error',
    error: { message, code: expect.any(Number), data: { code, httpStatus, path, telemetryErrorId: 'e1' } },
  })
  const hidden = 'Something went wrong on this device. The details are in the local log.'
  expect(await answered('system.info')).toEqual(error(hidden, 'INTERNAL_SERVER_ERROR', 500, 'system.info'))
  expect(await answered('data.exportAll', 'mutation')).toEqual(
    error('A task is running.', 'CONFLICT', 409, 'data.exportAll'),
  )
  expect(await answered('system.nothing')).toMatchObject({ error: { data: { code: 'NOT_FOUND' } } })
  // The window's rule is a sentence of its own, so it arrives without a field name in front.
  expect(await answered('usage.window', 'query', serialize({ from: 5, to: 5 }))).toMatchObject({
    error: { message: 'The window must end after it starts.', data: { code: 'BAD_REQUEST' } },
  })
  // Two fields fail here, the negative start and the absent end, which gives one line for each,
  // led by the field's name.
  expect(await answered('usage.window', 'query', serialize({ from: -1 }))).toMatchObject({
    error: { message: expect.stringMatching(/^from: .*\nto: /) },
  })
  // Later failures in this test add events as well, so only the first two are compared.
  expect(telemetry.event.mock.calls.slice(0, 2)).toEqual([
    ['ipc_procedure_error', { code: 'internal', errorId: 'e1' }],
    ['ipc_procedure_error', { code: 'conflict', errorId: 'e1' }],
  ])
})

test('the log tells which procedure failed and why, and nothing of what the page had sent', async () => {
  const { services, call } = openPage()
  services.secrets.setByoKey = () => Promise.reject(new Error('The keychain is locked.'))
  call(1, 'auth.byoKey.set', 'mutation', serialize({ apiKey: 'a key of the person' }))
  // Both keys end in the same words, so the one search at the end of the test covers both inputs.
  call(2, 'auth.byoKey.set', 'mutation', serialize({ apiKey: 'a longer key of the person' }))
  await settled()
  // The log must be flushed before the file is read, or the newest line may not be there yet.
  await flushLogs()
  const written = readFileSync(log, 'utf8')
  expect(JSON.parse(written.trimEnd().split('\n').at(-1) ?? '')).toMatchObject({
    level: 'error',
    event: 'ipc.procedure_failed',
    fields: { path: 'auth.byoKey.set' },
    err: { message: 'The keychain is locked.' },
  })
  expect(written).not.toContain('key of the person')
})

test('a subscription lives until it is cancelled, replaced or its page moves on', async () => {
  const { page, services, call, send, received, detach } = openPage()
  const listeners = new Set<(health: RuntimeHealth) => void>()
  services.system.onRuntimeHealth = listener => {
    listeners.add(listener)
    return () => listeners.delete(listener)
  }
  const watch = (id: number) => call(id, 'system.runtimeHealthWatch', 'subscription')
  const seen: ServerMessage[] = []
  // Returns what has arrived since the last call, using the length of what was seen as the mark.
  // Each check therefore covers only the steps just before it.
  const news = () => {
    const fresh = received().slice(seen.length)
    seen.push(...fresh)
    return fresh.map(({ id, kind }) => `${id} ${kind}`)
  }

  watch(1)
  await settled()
  for (const listener of listeners) listener({ state: 'starting', message: null })
  await settled()
  // The first data message is the state at the start, the second is the one the listener was just
  // given.
  expect(news()).toEqual(['1 started', '1 data', '1 data'])
  send({ kind: 'abort', id: 1 })
  // Nothing runs under id 7, so cancelling it must be harmless and silent.
  send({ kind: 'abort', id: 7 })
  await settled()
  expect(news()).toEqual(['1 complete'])

  watch(2)
  // Cancelled before the event loop turns: the subscription still reports its start, then ends
  // without data.
  send({ kind: 'abort', id: 2 })
  await settled()
  expect(news()).toEqual(['2 started', '2 complete'])

  watch(2)
  await settled()
  watch(2)
  await settled()
  // The one that was replaced ends; the one that took its place goes on.
  expect(news()).toEqual(['2 started', '2 data', '2 complete', '2 started', '2 data'])
  expect(listeners.size).toBe(1)

  // Moving within the same document keeps the subscription; only a new document ends it.
  page.raise('navigating', { sameDocument: true })
  await settled()
  expect(listeners.size).toBe(1)
  page.raise('navigating', { sameDocument: false })
  // Sent between leaving and arriving, as the old document still can. It starts, and the arrival
  // then cancels it without a reply.
  watch(2)
  await settled()
  page.raise('arrived', {})
  watch(2)
  await settled()
  page.raise('gone', { reason: 'crashed', exitCode: 1 })
  await settled()
  expect(listeners.size).toBe(0)
  // The next document's own requests bear the same ids: it hears nothing of those before it.
  expect(news()).toEqual(['2 started', '2 data', '2 started', '2 data'])

  watch(2)
  await settled()
  // Detaching cancels without the reason used for a page that left, so this time the page is told
  // that the subscription is complete.
  detach()
  await settled()
  expect(news()).toEqual(['2 started', '2 data', '2 complete'])
  expect(listeners.size).toBe(0)
})

test('a subscription whose first value cannot be made ends with an error', async () => {
  const { services, call, received } = openPage()
  services.approvals.pending = () => Promise.reject(new Error('gone'))
  call(1, 'approvals.pending', 'subscription')
  await settled()
  // The stream itself is created without trouble and fails only when its first value is drawn,
  // hence a start before the error.
  expect(received().map(({ kind }) => kind)).toEqual(['started', 'error'])
})
