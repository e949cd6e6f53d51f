import type { SecretProvider } from './secret-provider.ts'

/**
 * The cloud connection where there is one, else the pasted token. A cloud call that fails does not fall back: the
 * two may belong to different accounts.
 */
export class CompositeSecretProvider implements SecretProvider {
  readonly #cloud: SecretProvider
  readonly #local: SecretProvider

  constructor(cloud: SecretProvider, local: SecretProvider) {
    this.#cloud = cloud
    this.#local = local
  }

  /** Fails only where the cloud does and there is no pasted token either. */
  async hasSecret(reference: string): Promise<boolean> {
    return (await this.#local.hasSecret(reference)) || this.#cloud.hasSecret(reference)
  }

  async secretLabel(reference: string): Promise<string | null> {
    return (await this.#serving(reference)).secretLabel?.(reference) ?? null
  }

  async withSecret<T>(reference: string, use: (secret: string) => Promise<T>): Promise<T> {
    return (await this.#serving(reference)).withSecret(reference, use)
  }

  async revokeSecret(reference: string): Promise<void> {
    return (await this.#serving(reference)).revokeSecret(reference)
  }

  async #serving(reference: string): Promise<SecretProvider> {
    const isConnected = await this.#cloud.hasSecret(reference).catch(() => false)
    return isConnected ? this.#cloud : this.#local
  }
}
