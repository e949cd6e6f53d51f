import type { CloudProviderId, ConnectorStatus } from '../../../shared/connections.ts'
import { type SecretProvider, secretReferenceOf } from '../credentials/secret-provider.ts'
import { type Operation, TableAdapter } from '../operation-table.ts'
import { type CloudApi, CloudJsonClient } from './cloud-json-client.ts'

export type CloudOperation = Operation<CloudJsonClient>

/** All that tells one cloud connector from another. */
export interface CloudService {
  id: CloudProviderId
  label: string
  api: Omit<CloudApi, 'providerName'>
  scopes: readonly string[]
  /** Shown for an account whose name is not known. */
  genericAccountLabel: string
  notConnectedReason?: string
  operations: readonly CloudOperation[]
}

export interface CloudConnectorOptions {
  secrets: SecretProvider
  secretReference?: string
  apiBase?: string
  fetch?: typeof fetch
}

/** A connector to a web API. It is connected while its secret provider has a credential. */
export class CloudConnector extends TableAdapter<CloudJsonClient> {
  readonly #service: CloudService
  readonly #secrets: SecretProvider
  readonly #reference: string

  constructor(service: CloudService, options: CloudConnectorOptions) {
    const { id: connectorId, label: providerName, api, operations } = service
    const { secretReference = secretReferenceOf(connectorId), apiBase = api.apiBase } = options
    const client = new CloudJsonClient({
      ...api,
      ...options,
      connectorId,
      providerName,
      secretReference,
      apiBase,
    })
    super(service, operations, client)
    this.#service = service
    this.#secrets = options.secrets
    this.#reference = secretReference
  }

  /** What the secret provider cannot tell counts as absent. */
  async status(): Promise<ConnectorStatus> {
    const { id, label, genericAccountLabel, notConnectedReason } = this.#service
    const scopes = [...this.#service.scopes]
    if (!(await this.#secrets.hasSecret(this.#reference).catch(() => false))) {
      const reason = notConnectedReason ?? `${label} has not been connected.`
      return { id, label, state: 'needs-setup', scopes, reason }
    }
    const accountLabel = await this.#secrets.secretLabel?.(this.#reference).catch(() => null)
    return { id, label, state: 'connected', accountLabel: accountLabel || genericAccountLabel, scopes }
  }

  revoke(): Promise<void> {
    return this.#secrets.revokeSecret(this.#reference)
  }
}
