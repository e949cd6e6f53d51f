/*
 * Serves records from a `Map` through the same operation table as the real connectors. The
 * constructor builds one store, which the base class hands to each operation and the adapter keeps
 * a reference to, so that revoking empties the very `Map` the operations use. Records are copied
 * on the way in and out, so a caller cannot change stored data by editing a result.
 */
import * as z from 'zod'
import type { ConnectorStatus } from '../../shared/connections.ts'
import { ConnectorError } from './connector-error.ts'
import type { ConnectorInvokeRequest } from './contract.ts'
import { text } from './inputs/fields.ts'
import { type Operation, read, TableAdapter, write } from './operation-table.ts'

interface FixtureRecord {
  id: string
  title: string
  body: string
  updatedAt: number
}

/**
 * The clock is passed in, so that `updatedAt` and the order that depends on it can be made
 * predictable.
 */
interface Store {
  records: Map<string, FixtureRecord>
  now: () => number
}

const REVOKED = 'The local fixture was revoked.'

const OPERATIONS: Operation<Store>[] = [
  read('records.list', {
    title: 'List fixture records',
    description: 'Lists local in-memory fixture records, optionally filtered by text.',
    input: z.object({ query: text(0, 500).default('') }),
    // Matches without regard to case in title or body, so "plan" finds "Plan B"; the empty default
    // query matches every record. The newest come first.
    run: ({ records }, { query }) =>
      [...records.values()]
        .filter(({ title, body }) =>
          `${title}\n${body}`.toLocaleLowerCase().includes(query.toLocaleLowerCase()),
        )
        .sort((a, b) => b.updatedAt - a.updatedAt)
        .map(record => ({ ...record })),
  }),
  read('records.get', {
    title: 'Read fixture record',
    description: 'Reads one local in-memory fixture record by id.',
    input: z.object({ id: text(1, 200) }),
    run({ records }, { id }) {
      const record = records.get(id)
      if (!record) throw new ConnectorError('RECORD_NOT_FOUND', `Fixture record "${id}" was not found.`)
      return { ...record }
    },
  }),
  write('records.put', {
    title: 'Save fixture record',
    description: 'Creates or replaces one local in-memory fixture record.',
    allowTaskGrant: true,
    input: z.object({ id: text(1, 200), title: text(1, 500), body: text(0, 100_000) }),
    // An existing record with the same id is replaced whole, and its time is set anew.
    run({ records, now }, input) {
      const record = { ...input, updatedAt: now() }
      records.set(record.id, record)
      return { ...record }
    },
  }),
]

/** Keeps a few records in memory, so that a developer can try reads and approved writes without any account. */
export class MemoryConnectorAdapter extends TableAdapter<Store> {
  readonly #records: Store['records']
  #isRevoked = false

  constructor({ now = Date.now, records = [] }: { now?: () => number; records?: FixtureRecord[] } = {}) {
    // If two initial records share an id, the later one wins.
    const store = { records: new Map(records.map(record => [record.id, { ...record }])), now }
    super({ id: 'memory-fixture', label: 'Local fixture' }, OPERATIONS, store)
    this.#records = store.records
  }

  async status(): Promise<ConnectorStatus> {
    return {
      id: this.id,
      label: this.label,
      state: this.#isRevoked ? 'revoked' : 'connected',
      accountLabel: 'Local development data',
      scopes: ['records:read', 'records:write'],
      ...(this.#isRevoked && { reason: REVOKED }),
    }
  }

  /**
   * Checked before the base class looks at the request, so after revoking even an unknown
   * operation or an unapproved write gets this error.
   */
  override async invoke(request: ConnectorInvokeRequest): Promise<unknown> {
    if (this.#isRevoked) throw new ConnectorError('CONNECTOR_REVOKED', REVOKED)
    return super.invoke(request)
  }

  /**
   * Final for this instance: nothing sets the flag back, and the records are gone.
   */
  async revoke(): Promise<void> {
    this.#isRevoked = true
    this.#records.clear()
  }

  protected override describeUnknown(operation: string): string {
    return `Unknown fixture operation "${operation}".`
  }
}
