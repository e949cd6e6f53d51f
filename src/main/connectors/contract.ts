import type { ConnectorStatus } from '../../shared/connections.ts'

export interface ConnectorOperation {
  /** A noun and a verb, as in "issues.create". */
  name: string
  title: string
  /** Tells the agent what the operation does, its bounds, and the fields of its input. */
  description: string
  /** A write changes something outside this machine, or in another app. */
  risk: 'read' | 'write'
  requiresApproval: boolean
  /** The person may allow this write for the rest of a task. */
  allowTaskGrant?: boolean
}

export interface ConnectorInvokeRequest {
  operation: string
  /** As the caller received it: only the adapter validates it. */
  input?: unknown
  /** True only when the person approved this very call. */
  approved?: boolean
}

/** One outside service or local app. It owns its credential and its transport. */
export interface ConnectorAdapter {
  readonly id: string
  readonly label: string
  readonly operations: readonly ConnectorOperation[]
  /** A missing credential or app is a state, not a failure. */
  status(): Promise<ConnectorStatus>
  /** Throws unless the operation can run with this input. */
  assertInput(operation: string, input: unknown): void
  /** Returns plain JSON data, or nothing. */
  invoke(request: ConnectorInvokeRequest): Promise<unknown>
  revoke(): Promise<void>
}

export interface ConnectorDescriptor {
  id: string
  label: string
  operations: ConnectorOperation[]
}

export interface ConnectorAvailability {
  id: string
  available: boolean
  state: ConnectorStatus['state'] | 'not-registered'
  reason?: string
}

export interface ConnectorInvokeResult {
  connectorId: string
  operation: string
  risk: ConnectorOperation['risk']
  sanitized: true
  data?: unknown
}
