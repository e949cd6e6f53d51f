/*
 * Pins down what the registry promises around an adapter: which operation tables it accepts, when
 * a call is stopped before the adapter runs, how failures are reworded, and what is masked or
 * limited in a result. The tests before the last use a stub adapter with one read and one write,
 * of which a test replaces only what it needs. The last one takes the in-memory fixture from
 * registration to revocation.
 */
import { expect, test, vi } from 'vitest'
import { ConnectorError } from './connector-error.ts'
import { ConnectorRegistry } from './connector-registry.ts'
import type { ConnectorAdapter, ConnectorOperation } from './contract.ts'
import { MemoryConnectorAdapter } from './memory-connector.ts'

const READ: ConnectorOperation = {
  name: 'a.get',
  title: '',
  description: '',
  risk: 'read',
  requiresApproval: false,
}
const WRITE: ConnectorOperation = { ...READ, name: 'a.put', risk: 'write', requiresApproval: true }

/**
 * The overrides are spread last and so win over the defaults. Registration happens in here, which
 * is why a bad table throws from this function and not from a later call.
 */
function registryOf(adapter: Partial<ConnectorAdapter>): ConnectorRegistry {
  const registry = new ConnectorRegistry()
  registry.register({
    id: 'x',
    label: 'X',
    operations: [READ, WRITE],
    status: async () => ({ id: 'x', label: 'X', state: 'connected', scopes: [] }),
    assertInput: () => {},
    invoke: async () => undefined,
    revoke: async () => {},
    ...adapter,
  })
  return registry
}
const readOf = (answer: unknown) =>
  registryOf({ invoke: async () => answer }).invoke('x', { operation: 'a.get' })

test.each<[ConnectorOperation[], string]>([
  [[{ ...WRITE, requiresApproval: false }], 'Connector write "a.put" must declare approval metadata.'],
  [[{ ...READ, allowTaskGrant: true }], 'Connector task grant "a.get" is only valid for a write.'],
  [[{ ...WRITE, name: 'messages.send', allowTaskGrant: true }], 'is too sharp for a task grant.'],
  [[READ, READ], 'Connector "x" declares operation "a.get" more than once.'],
])('an unsafe table is not registered: %#', (operations, message) => {
  expect(() => registryOf({ operations })).toThrow(message)
})

// Approval has to be the boolean true: a missing value and the text 'true' are both refused. The
// first two rows are approved, so the unknown name alone stops them.
test.each([
  ['y', 'a.get', true, 'CONNECTOR_NOT_FOUND'],
  ['x', 'a.other', true, 'OPERATION_NOT_FOUND'],
  ['x', 'a.put', undefined, 'CONNECTOR_APPROVAL_REQUIRED'],
  ['x', 'a.put', 'true' as unknown as boolean, 'CONNECTOR_APPROVAL_REQUIRED'],
])('%s %s, approved %s, never reaches the adapter', async (id, operation, approved, code) => {
  const invoke = vi.fn()
  await expect(registryOf({ invoke }).invoke(id, { operation, approved })).rejects.toMatchObject({ code })
  expect(invoke).not.toHaveBeenCalled()
})

test('a foreign failure loses the credential that it quotes', async () => {
  const registry = registryOf({ invoke: () => Promise.reject(new Error('Sent Bearer abcdefgh12345')) })
  await expect(registry.invoke('x', { operation: 'a.get' })).rejects.toMatchObject({
    code: 'CONNECTOR_INVOKE_FAILED',
    message: 'Sent [redacted:bearer]',
  })
})

test('a write that was refused did nothing, but one whose answer was lost may have taken effect', async () => {
  const failing = (error: Error) => registryOf({ invoke: () => Promise.reject(error) })
  const write = { operation: 'a.put', approved: true }
  await expect(failing(new Error('fetch failed')).invoke('x', write)).rejects.toThrow(
    'fetch failed\nIt may have taken effect all the same: look before you try again.',
  )
  const refusal = new ConnectorError('X_REQUEST_FAILED', 'X request failed with status 422.')
  // The very same error object must come out, with no sentence added, because a ConnectorError
  // left at its default says that nothing took effect.
  await expect(failing(refusal).invoke('x', write)).rejects.toBe(refusal)
})

test('a result loses its secrets and nothing else: not its order, its page token, its authors or its length', async () => {
  const kept = {
    subject: 'First',
    nextPageToken: 'page-2',
    issues: Array(250).fill({ author: 'ada' }),
    body: 'word '.repeat(5000),
  }
  const { data } = await readOf({ ...kept, notes: [`Use ghp_${'a'.repeat(36)}`], accessToken: 'abc' })
  const masked = { notes: ['Use [redacted:forge-token]'], accessToken: '[redacted]' }
  // Comparing the JSON text also checks the order of the members, which an object comparison would
  // ignore. nextPageToken survives although its name ends like that of accessToken, which is
  // masked.
  expect(JSON.stringify(data)).toBe(JSON.stringify({ ...kept, ...masked }))
})

test('a result may take 512 KiB and no byte more', async () => {
  // The letter é takes two bytes in UTF-8 and the JSON quotes take two more: 262,143 letters make
  // 524,286 bytes, with the quotes exactly 524,288. The full stop added below makes it one too
  // many.
  const fitting = 'é'.repeat((524_288 - '""'.length) / 2)
  expect((await readOf(fitting)).data).toBe(fitting)
  await expect(readOf(`${fitting}.`)).rejects.toThrow('Connector result exceeded the 524288 byte limit.')
  // toStrictEqual fails on a data member that is undefined, so the member must be absent.
  expect(await readOf(undefined)).toStrictEqual({
    connectorId: 'x',
    operation: 'a.get',
    risk: 'read',
    sanitized: true,
  })
})

test('the fixture keeps approved records until it is revoked', async () => {
  const adapter = new MemoryConnectorAdapter({
    records: [{ id: 'a', title: 'Ready', body: '', updatedAt: 1 }],
  })
  const registry = new ConnectorRegistry()
  registry.register(adapter)
  expect(() => registry.register(adapter)).toThrow('Connector "memory-fixture" is already registered.')
  const put = { operation: 'records.put', input: { id: 'b', title: 'New', body: 'Also ready' } }
  // Called without the registry, the adapter still insists on approval.
  await expect(adapter.invoke(put)).rejects.toMatchObject({ code: 'CONNECTOR_APPROVAL_REQUIRED' })
  await registry.invoke(adapter.id, { ...put, approved: true })
  const found = await registry.invoke(adapter.id, { operation: 'records.list', input: { query: 'READY' } })
  expect(found.data).toMatchObject([{ id: 'b' }, { id: 'a' }])

  expect(await registry.revoke(adapter.id)).toMatchObject({ state: 'revoked' })
  // This write lacks approval as well, so the test also shows that the revoked connection is
  // reported first.
  await expect(registry.invoke(adapter.id, put)).rejects.toMatchObject({
    code: 'CONNECTOR_UNAVAILABLE',
    message: 'memory-fixture is not connected: The local fixture was revoked.',
  })
})
