/*
 * Drives one peer through its public methods, with a transport that records the parsed frames and
 * a log that records its lines. `receive` plays the main process by feeding frames in as bytes. A
 * new peer is built before each test, so its own request ids start again at 1, which the tests
 * rely on when they answer by id.
 */
import { beforeEach, expect, test } from 'vitest'
import { RpcCallError, RpcError } from '../shared/daemon/rpc.ts'
import { RpcPeer } from './rpc-peer.ts'

let sent: unknown[]
let logged: string[]
let peer: RpcPeer

beforeEach(() => {
  sent = []
  logged = []
  peer = new RpcPeer(
    { write: text => void sent.push(JSON.parse(text)) },
    { log: (level, message) => void logged.push(`${level}: ${message}`) },
  )
})

const receive = (...frames: object[]) =>
  peer.ingest(Buffer.from(frames.map(frame => `${JSON.stringify({ jsonrpc: '2.0', ...frame })}\n`).join('')))
/**
 * Promise callbacks that are already due run before `setImmediate` fires, so handlers that wait
 * for nothing else have answered by then.
 */
const settled = () => new Promise(resolve => setImmediate(resolve))
const takeover = { threadId: 't', turnId: 'u', reason: 'captcha', tabId: 'b' } as const

test('requests are served side by side and answered in the order they finish', async () => {
  peer.onRequest('thread/read', async () => {
    await settled()
    throw new RpcCallError(RpcError.ThreadNotFound, 'Thread t was not found.')
  })
  // A handler that gives nothing at all must still answer.
  peer.onRequest('policy/reload', () => undefined as unknown as null)
  peer.onRequest('shutdown', () => {
    throw new Error('broken')
  })
  receive({ id: 1, method: 'thread/read' }, { id: 'two', method: 'policy/reload' })
  // `toString` is a name every plain object inherits. It must count as unknown, which holds
  // because handlers are kept in a `Map`. Its refusal is written without any waiting, so id 4 is
  // answered first.
  receive({ id: 3, method: 'shutdown' }, { id: 4, method: 'toString' })
  await settled()
  await settled()
  expect(sent).toEqual([
    { jsonrpc: '2.0', id: 4, error: { code: -32601, message: 'agentd does not implement "toString"' } },
    { jsonrpc: '2.0', id: 'two', result: null },
    { jsonrpc: '2.0', id: 3, error: { code: -32603, message: 'broken' } },
    { jsonrpc: '2.0', id: 1, error: { code: -32002, message: 'Thread t was not found.' } },
  ])
})

test('a refused frame is answered when it can be, and the frames around it are served', async () => {
  peer.onRequest('policy/reload', () => null)
  // The first line has no id to answer to and is only logged. The second names id 7, so it is
  // logged and answered too.
  peer.ingest(Buffer.from('oops\n{"jsonrpc":"1.0","id":7,"method":"x"}\n'))
  receive({ id: 8, method: 'policy/reload' })
  await settled()
  expect(sent).toEqual([
    { jsonrpc: '2.0', id: 7, error: { code: -32600, message: 'missing or wrong "jsonrpc" version' } },
    { jsonrpc: '2.0', id: 8, result: null },
  ])
  expect(logged[0]).toBe('warn: dropping malformed frame: not valid JSON')
})

test('every listener hears a notification, also behind one that fails', () => {
  const heard: unknown[] = []
  peer.onNotification('model/stream/end', () => {
    throw new Error('broken')
  })
  const remove = peer.onNotification('model/stream/end', params => heard.push(params))
  receive({ method: 'model/stream/end', params: { streamId: 's' } })
  remove()
  // The failing listener is still registered, so this `model/stream/end` logs its error a second
  // time, while `heard` stays at one entry.
  receive({ method: 'model/stream/end' }, { method: 'model/stream/error' })
  expect(heard).toEqual([{ streamId: 's' }])
  expect(logged).toEqual([
    'error: notification handler for "model/stream/end" threw',
    'error: notification handler for "model/stream/end" threw',
    'warn: no listener for notification "model/stream/error"',
  ])
})

test('an answer settles its request, an answer to nobody is dropped', async () => {
  const granted = peer.request('browser/requestTakeover', takeover)
  const refused = peer.request('browser/requestTakeover', takeover)
  // The answers come in reverse order, so they must be matched by id and not by turn.
  receive(
    { id: 2, error: { code: -32005, message: 'no', data: 5 } },
    { id: 1, result: { acknowledged: true } },
  )
  receive({ id: 1, result: null })
  await expect(granted).resolves.toEqual({ acknowledged: true })
  await expect(refused).rejects.toMatchObject({ name: 'RpcCallError', code: -32005, message: 'no', data: 5 })
  expect(logged).toEqual(['warn: response for unknown request id 1'])
})

test('a request ends by its time-out, its signal or the end of the peer', async () => {
  const stop = new AbortController()
  const requests = [
    peer.request('browser/requestTakeover', takeover, { timeoutMs: 1 }),
    peer.request('browser/requestTakeover', takeover, { signal: stop.signal }),
    peer.request('browser/requestTakeover', takeover, { signal: AbortSignal.abort() }),
    peer.request('browser/requestTakeover', takeover, { timeoutMs: 0 }),
  ]
  // The catches are attached at once, because the third request is already rejected and would
  // otherwise be reported as unhandled.
  const ends = requests.map(request => request.catch((error: RpcCallError) => [error.code, error.message]))
  // The request whose signal was aborted beforehand is not written at all.
  expect(sent).toHaveLength(3)
  await ends[0]
  stop.abort()
  // Only the request with a time-out of 0 is left, as it sets no timer; `close` has to end it.
  expect(peer.pendingCount).toBe(1)
  peer.close()
  ends.push(peer.request('browser/requestTakeover', takeover).catch(error => [error.code, error.message]))
  expect(await Promise.all(ends)).toEqual([
    [RpcError.Internal, '"browser/requestTakeover" timed out after 1ms'],
    [RpcError.Interrupted, '"browser/requestTakeover" aborted'],
    [RpcError.Interrupted, '"browser/requestTakeover" aborted'],
    [RpcError.Interrupted, 'browser/requestTakeover: peer closed'],
    [RpcError.Internal, 'peer is closed'],
  ])
})
