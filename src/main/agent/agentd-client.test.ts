/*
 * Runs AgentdClient against an in-memory transport and checks the frames it writes, the promises
 * it settles and the events it logs. A test attaches a fake daemon, then feeds it frames that
 * reach the client's line listener synchronously; whatever the client writes back is parsed into
 * `sent`. Handlers may finish later, so tests of daemon requests wait for `settled` before they
 * look. The event names gather in `logged`, which is emptied before each test.
 */
import { beforeEach, expect, test } from 'vitest'
import { MAX_FRAME_BYTES, RpcCallError, RpcError } from '../../shared/daemon/rpc.ts'
import { AgentdClient, type AgentdClientOptions } from './agentd-client.ts'
import { type AgentdTransport, AgentdUnavailableError } from './agentd-transport.ts'
import type { HostHandlers } from './client-capabilities.ts'

/** A daemon of which the test is the other end. */
function daemon() {
  const sent: unknown[] = []
  // Does nothing until `attach` registers the client's listener, so a frame sent before that is
  // lost without an error.
  let receive: (line: string) => void = () => {}
  let closed = () => {}
  const transport: AgentdTransport = {
    // Parsing the written line compares what really crosses the pipe: a field that is undefined,
    // such as an error's `data`, is gone here.
    write: line => void sent.push(JSON.parse(line)),
    onLine: listener => {
      receive = listener
    },
    onClose: listener => {
      closed = listener
    },
    // The client calls this too when it detaches. By then it has let go of the transport, so its
    // close listener finds another one or none and does not detach again.
    close: () => closed(),
  }
  const send = (frame: object) => receive(JSON.stringify({ jsonrpc: '2.0', ...frame }))
  return { transport, sent, send, sendText: (line: string) => receive(line) }
}

/**
 * One handler rejects with a plain error, the other throws an RpcCallError before returning any
 * promise; the client must turn both into answers.
 */
const REFUSING: HostHandlers = {
  'audit/append': () => Promise.reject(new Error('the disk is full')),
  'browser/requestTakeover': () => {
    throw new RpcCallError(RpcError.PolicyDenied, 'no', { tab: 1 })
  },
}
const NOTHING = {
  dynamicTools: false,
  approvals: 'none',
  fileWatch: false,
  modelProxy: false,
  guardian: false,
} as const

let logged: string[]
beforeEach(() => {
  logged = []
})
const clientWith = (options: Partial<AgentdClientOptions> = {}) =>
  new AgentdClient({
    handlers: REFUSING,
    capabilities: NOTHING,
    log: ({ event }) => logged.push(event),
    ...options,
  })
/**
 * An immediate runs after the queued promise callbacks, so handlers that wait for no timer or I/O
 * have been answered by then.
 */
const settled = () => new Promise(resolve => setImmediate(resolve))

test('a capability without its handlers cannot be declared', () => {
  const { 'audit/append': _, ...handlers } = REFUSING
  const capabilities = { ...NOTHING, approvals: 'client', modelProxy: true } as const
  expect(() => clientWith({ handlers, capabilities })).toThrow(
    'agentd client declares capabilities it cannot honour; missing handlers for: audit/append, ' +
      'item/commandExecution/requestApproval, item/fileChange/requestApproval, ' +
      'item/network/requestApproval, item/tool/requestUserInput, model/request',
  )
})

test('the handshake keeps the answer, of another protocol version too', async () => {
  const client = clientWith({ clientInfo: { name: 'Orvo', version: '3' } })
  const { transport, sent, send } = daemon()
  client.attach(transport)
  const answered = client.initialize()
  // The request was written and registered within the `initialize` call, so its answer may come at
  // once. A new client's first id is 1.
  send({ id: 1, result: { protocolVersion: '3.0' } })
  await answered
  expect(client.handshake).toEqual({ protocolVersion: '3.0' })
  expect(logged).toEqual(['agentd_protocol_mismatch'])
  expect(sent).toEqual([
    {
      jsonrpc: '2.0',
      id: 1,
      method: 'initialize',
      params: { clientInfo: { name: 'Orvo', version: '3' }, capabilities: NOTHING },
    },
    { jsonrpc: '2.0', method: 'initialized', params: {} },
  ])
})

test('a request ends by its answer, its time-out or the end of the daemon', async () => {
  const client = clientWith()
  // Without a transport the request is refused before it takes an id, so the next one still gets
  // id 1.
  await expect(client.request('policy/reload', {})).rejects.toThrow('agentd is not available')
  expect(() => client.notifyServer('initialized', {})).not.toThrow()

  const first = daemon()
  client.attach(first.transport)
  const refused = client.request('thread/read', { threadId: 't' })
  const late = client.request('policy/reload', {}, 1)
  first.send({ id: 1, error: { code: RpcError.ThreadNotFound, message: 'Thread t was not found.' } })
  await expect(refused).rejects.toMatchObject({ code: -32002, message: 'Thread t was not found.' })
  await expect(late).rejects.toMatchObject({
    code: -32603,
    message: 'agentd did not answer policy/reload in time',
  })
  // The time-out has already removed request 2, so this late answer finds nothing to settle.
  first.send({ id: 2, result: null })

  const replaced = client.request('policy/reload', {})
  const second = daemon()
  client.attach(second.transport)
  await expect(replaced).rejects.toThrow('replaced by a new agentd process')
  const cutShort = client.request('policy/reload', {})
  // Ids go on counting.
  expect(second.sent).toMatchObject([{ id: 4 }])
  second.transport.close()
  await expect(cutShort).rejects.toEqual(new AgentdUnavailableError('agentd pipe closed'))
  expect(client.connected).toBe(false)
})

test('every request of the daemon is answered, and no failure shows its text', async () => {
  const client = clientWith()
  const { transport, sent, send, sendText } = daemon()
  client.attach(transport)
  sendText('{')
  sendText('5')
  // An array counts as an object when the line is parsed, so it is not logged as unreadable,
  // unlike the two lines before it.
  sendText('[1]')
  send({ id: 1, method: 'audit/append' })
  send({ id: 2, method: 'browser/requestTakeover' })
  // Handlers are looked up in a Map; on a plain object this name would find the inherited
  // constructor.
  send({ id: 3, method: 'constructor' })
  await settled()
  // Requests 2 and 3 are answered synchronously, while the rejected promise of request 1 is
  // awaited first, so its answer comes last.
  expect(sent).toEqual([
    { jsonrpc: '2.0', id: 2, error: { code: -32005, message: 'no', data: { tab: 1 } } },
    { jsonrpc: '2.0', id: 3, error: { code: -32601, message: 'this client does not implement constructor' } },
    { jsonrpc: '2.0', id: 1, error: { code: -32603, message: 'the client failed to handle this request' } },
  ])
  // The RpcCallError of request 2 is a deliberate answer and leaves no log entry.
  expect(logged).toEqual([
    'agentd_unreadable_frame',
    'agentd_unreadable_frame',
    'agentd_unknown_server_request',
    'agentd_server_request_failed',
  ])
})

test('what is too long for the daemon to read fails for whoever waits for it', async () => {
  // Each `ü` is one character but two bytes in UTF-8, so this text alone fills the limit and the
  // JSON around it goes over. A check of the string's length would let it pass.
  const long = 'ü'.repeat(MAX_FRAME_BYTES / 2)
  const client = clientWith({ handlers: { ...REFUSING, 'audit/append': () => long as never } })
  const { transport, sent, send } = daemon()
  client.attach(transport)
  const message = 'This is more than the agent runtime can take at once.'
  await expect(client.request('thread/read', { threadId: long })).rejects.toThrow(message)
  client.notifyServer('model/stream/end', { requestId: long } as never)
  // The oversized result fails to encode inside the handler's try block, so the daemon gets an
  // error instead of waiting.
  send({ id: 1, method: 'audit/append' })
  await settled()
  expect(sent).toEqual([{ jsonrpc: '2.0', id: 1, error: { code: RpcError.InvalidRequest, message } }])
  expect(logged).toEqual(['agentd_notification_not_sent'])
})

test('an answer reaches the daemon that asked or nobody', async () => {
  let finish = () => {}
  const handlers: HostHandlers = {
    ...REFUSING,
    // Gives nothing, as a handler of a method without a result does.
    'audit/append': () => new Promise(resolve => (finish = () => resolve(undefined as never))),
  }
  const client = clientWith({ handlers })
  const [first, second] = [daemon(), daemon()]
  client.attach(first.transport)
  first.send({ id: 1, method: 'audit/append' })
  client.attach(second.transport)
  // Settles the request of the first daemon after the second has taken over; the reply must not
  // reach the second, which may use the same id.
  finish()
  await settled()
  expect(second.sent).toEqual([])

  second.send({ id: 1, method: 'audit/append' })
  finish()
  await settled()
  expect(second.sent).toEqual([{ jsonrpc: '2.0', id: 1, result: null }])
})

test('listeners outlive the daemon and the failure of one another', () => {
  const client = clientWith()
  const heard: string[] = []
  // Registered first, and listeners run in the order they were added, so the next one is heard
  // only if this failure is contained.
  client.on('thread/archived', () => {
    throw new Error('broken')
  })
  const remove = client.on('thread/archived', ({ threadId }) => heard.push(threadId))
  for (const threadId of ['a', 'b']) {
    const next = daemon()
    client.attach(next.transport)
    next.send({ method: 'thread/archived', params: { threadId } })
  }
  remove()
  expect(heard).toEqual(['a', 'b'])
  expect(logged).toEqual(['agentd_notification_listener_failed', 'agentd_notification_listener_failed'])
})
