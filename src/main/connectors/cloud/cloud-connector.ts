import { type CloudProviderId, CONNECTOR_LABELS, type ConnectorStatus } from '../../../shared/connections.ts'
import { errMessage } from '../../../shared/err-message.ts'
import { type SecretProvider, secretReferenceOf } from '../credentials/secret-provider.ts'
import { type Operation, TableAdapter } from '../operation-table.ts'
import { type CloudApi, CloudJsonClient } from './cloud-json-client.ts'

export type CloudOperation = Operation<CloudJsonClient>

/** All that tells one cloud connector from another. */
export interface CloudService {
  id: CloudProviderId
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
    const { id, api, operations } = service
    const label = CONNECTOR_LABELS[id]
    const { secretReference = secretReferenceOf(id), apiBase = api.apiBase } = options
    const client = new CloudJsonClient({
      ...api,
      ...options,
      connectorId: id,
      providerName: label,
      secretReference,
      apiBase,
    })
    super({ id, label }, operations, client)
    this.#service = service
    this.#secrets = options.secrets
    this.#reference = secretReference
  }

  /** What the secret provider cannot tell counts as absent, for the reason that it gives. */
  async status(): Promise<ConnectorStatus> {
    const { id, label } = this
    const { genericAccountLabel, notConnectedReason } = this.#service
    const scopes = [...this.#service.scopes]
    let reason = notConnectedReason ?? `${label} has not been connected.`
    const isConnected = await this.#secrets.hasSecret(this.#reference).catch(error => {
      reason = errMessage(error)
      return false
    })
    if (!isConnected) return { id, label, state: 'needs-setup', scopes, reason }
    const accountLabel = await this.#secrets.secretLabel?.(this.#reference).catch(() => null)
    return { id, label, state: 'connected', accountLabel: accountLabel || genericAccountLabel, scopes }
  }

  revoke(): Promise<void> {
    return this.#secrets.revokeSecret(this.#reference)
  }
}
