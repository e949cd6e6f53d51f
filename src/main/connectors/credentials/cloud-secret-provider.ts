import type { CloudProviderId } from '../../../shared/connections.ts'
import { ConnectorError } from '../connector-error.ts'
import type { CloudConnectClient } from './cloud-connect-client.ts'
import type { SecretProvider } from './secret-provider.ts'

/** One provider's cloud connection as a source of credentials. It has only one, so references are ignored. */
export class CloudSecretProvider implements SecretProvider {
  readonly #client: CloudConnectClient
  readonly #provider: CloudProviderId

  constructor(client: CloudConnectClient, provider: CloudProviderId) {
    this.#client = client
    this.#provider = provider
  }

  async hasSecret(): Promise<boolean> {
    return (await this.#client.connection(this.#provider)) !== null
  }

  async secretLabel(): Promise<string | null> {
    return (await this.#client.connection(this.#provider))?.accountLabel ?? null
  }

  /** A rejected token is replaced once. That is safe for writes too: the provider did nothing with the first request. */
  async withSecret<T>(_reference: string, use: (secret: string) => Promise<T>): Promise<T> {
    const token = await this.#client.token(this.#provider)
    try {
      return await use(token)
    } catch (error) {
      if (!isProviderAuthFailure(error)) throw error
      this.#client.evictToken(this.#provider)
      return use(await this.#client.token(this.#provider))
    }
  }

  revokeSecret(): Promise<void> {
    return this.#client.disconnect(this.#provider)
  }
}

export const isProviderAuthFailure = (error: unknown): boolean =>
  error instanceof ConnectorError && error.code.endsWith('_AUTH_FAILED')
