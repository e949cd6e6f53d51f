/*
 * Keeps the registered adapters by id and puts each invocation through the same checks. invoke
 * first has assertReady find the adapter and operation, ask for the status and check the input;
 * then it demands approval for a write, runs the adapter, and redacts and measures the answer.
 * What an adapter's assertInput and invoke throw passes through inOwnWords, so callers see a
 * ConnectorError. An adapter has to be registered before its id is used; only availability answers
 * for an unknown id instead of throwing.
 */
import type { ConnectorStatus } from '../../shared/connections.ts'
import { errMessage } from '../../shared/err-message.ts'
import { NON_GRANTABLE_CONNECTOR_OPERATION } from '../agent/approvals/default-rules.ts'
import { redactString } from '../log/index.ts'
import { ConnectorApprovalRequiredError, ConnectorError } from './connector-error.ts'
import type {
  ConnectorAdapter,
  ConnectorAvailability,
  ConnectorDescriptor,
  ConnectorInvokeRequest,
  ConnectorInvokeResult,
  ConnectorOperation,
} from './contract.ts'
import { redactResult } from './redact-result.ts'

const DEFAULT_MAX_RESULT_BYTES = 512 * 1024

/**
 * The one gate of every connector call: only declared operations, only while connected, no write without approval,
 * and no secret in what comes back. Obtaining the approval is the caller's job.
 */
export class ConnectorRegistry {
  readonly #adapters = new Map<string, ConnectorAdapter>()
  readonly #maxResultBytes: number

  constructor({ maxResultBytes = DEFAULT_MAX_RESULT_BYTES }: { maxResultBytes?: number } = {}) {
    // NaN has to be refused here: no size is greater than NaN, so invoke would let a result of any
    // size through.
    if (!Number.isInteger(maxResultBytes) || maxResultBytes <= 0) {
      throw new ConnectorError('INVALID_RESULT_LIMIT', 'Connector result limit must be a positive integer.')
    }
    this.#maxResultBytes = maxResultBytes
  }

  register(adapter: ConnectorAdapter): void {
    const { id, operations } = adapter
    if (this.#adapters.has(id)) {
      throw new ConnectorError('CONNECTOR_DUPLICATE', `Connector "${id}" is already registered.`)
    }
    // Everything is checked before the adapter is stored, so a registration that throws leaves the
    // registry as it was.
    const names = new Set<string>()
    for (const operation of operations) {
      const fault = metadataFault(operation)
      if (fault) throw new ConnectorError('INVALID_OPERATION_METADATA', fault)
      if (names.has(operation.name)) {
        const message = `Connector "${id}" declares operation "${operation.name}" more than once.`
        throw new ConnectorError('OPERATION_DUPLICATE', message)
      }
      names.add(operation.name)
    }
    this.#adapters.set(id, adapter)
  }

  /** In the order of registration, like the statuses. */
  list(): ConnectorDescriptor[] {
    // The operations are copied one by one: a caller that edits a descriptor does not change what
    // assertReady and invoke read from the adapter.
    return [...this.#adapters.values()].map(({ id, label, operations }) => ({
      id,
      label,
      operations: operations.map(operation => ({ ...operation })),
    }))
  }

  async status(connectorId: string): Promise<ConnectorStatus> {
    return this.#adapter(connectorId).status()
  }

  statuses(): Promise<ConnectorStatus[]> {
    return Promise.all([...this.#adapters.values()].map(adapter => adapter.status()))
  }

  async availability(id: string): Promise<ConnectorAvailability> {
    if (!this.#adapters.has(id)) {
      return { id, available: false, state: 'not-registered', reason: 'Connector is not registered.' }
    }
    const { state, reason } = await this.status(id)
    return { id, available: state === 'connected', state, ...(reason && { reason }) }
  }

  /** Throws for a call that could not succeed. Returns what is declared of its operation. */
  async assertReady(
    connectorId: string,
    { operation: name, input }: Pick<ConnectorInvokeRequest, 'operation' | 'input'>,
  ): Promise<ConnectorOperation> {
    const adapter = this.#adapter(connectorId)
    const operation = adapter.operations.find(declared => declared.name === name)
    if (!operation) {
      const message = `Connector "${connectorId}" has no operation named "${name}".`
      throw new ConnectorError('OPERATION_NOT_FOUND', message)
    }
    const { available, reason } = await this.availability(connectorId)
    if (!available) {
      const message = `${connectorId} is not connected${reason ? `: ${reason}` : '.'}`
      throw new ConnectorError('CONNECTOR_UNAVAILABLE', message)
    }
    // No risk is passed: the operation has not run yet, so a failure here needs no warning about a
    // possible effect.
    await inOwnWords(() => adapter.assertInput(name, input))
    return operation
  }

  async invoke(connectorId: string, request: ConnectorInvokeRequest): Promise<ConnectorInvokeResult> {
    const { name, risk } = await this.assertReady(connectorId, request)
    // Comes after assertReady, so approval is only asked for a call that is otherwise ready. Only
    // the value true counts, and the risk is the declared one, not something the caller says.
    if (risk === 'write' && request.approved !== true) throw new ConnectorApprovalRequiredError(name)

    const adapter = this.#adapter(connectorId)
    const data = redactResult(await inOwnWords(() => adapter.invoke(request), risk))
    // Counts the UTF-8 bytes of the JSON, after redaction: "é" with its quotes is 3 characters but
    // 4 bytes. Without data, stringify gives undefined, which counts as 0 bytes.
    if (Buffer.byteLength(JSON.stringify(data) ?? '') > this.#maxResultBytes) {
      const message = `Connector result exceeded the ${this.#maxResultBytes} byte limit.`
      throw new ConnectorError('CONNECTOR_RESULT_TOO_LARGE', message)
    }
    return { connectorId, operation: name, risk, sanitized: true, ...(data !== undefined && { data }) }
  }

  async revoke(connectorId: string): Promise<ConnectorStatus> {
    const adapter = this.#adapter(connectorId)
    await adapter.revoke()
    // Read afresh, since an adapter may still be connected afterwards: GitHub goes on with a
    // pasted token once its cloud connection has ended.
    return adapter.status()
  }

  #adapter(id: string): ConnectorAdapter {
    const adapter = this.#adapters.get(id)
    if (!adapter) throw new ConnectorError('CONNECTOR_NOT_FOUND', `Connector "${id}" is not registered.`)
    return adapter
  }
}

function metadataFault({ name, risk, requiresApproval, allowTaskGrant }: ConnectorOperation): string | null {
  if (risk === 'write' && !requiresApproval)
    return `Connector write "${name}" must declare approval metadata.`
  // The rules below concern grants only: a read that sets allowTaskGrant is refused, and so is a
  // write whose name matches the pattern.
  if (!allowTaskGrant) return null
  if (risk !== 'write') return `Connector task grant "${name}" is only valid for a write.`
  if (NON_GRANTABLE_CONNECTOR_OPERATION.test(name))
    return `Connector operation "${name}" is too sharp for a task grant.`
  return null
}

/** Of a write that may have taken effect, the model would otherwise read only that it failed, and do it again. */
async function inOwnWords<T>(work: () => T | Promise<T>, risk?: ConnectorOperation['risk']): Promise<T> {
  try {
    return await work()
  } catch (error) {
    // A ConnectorError carries its own word on whether the call may have taken effect; for any
    // other error that is assumed, as it cannot be told.
    const failure = error instanceof ConnectorError ? error : foreignFailure(error)
    if (risk !== 'write' || !failure.mayHaveTakenEffect) throw failure
    const doubt = 'It may have taken effect all the same: look before you try again.'
    throw new ConnectorError(failure.code, `${failure.message}\n${doubt}`)
  }
}

/** One that we did not word ourselves: it may quote a credential. */
const foreignFailure = (error: unknown) =>
  new ConnectorError('CONNECTOR_INVOKE_FAILED', redactString(errMessage(error)), { mayHaveTakenEffect: true })
