import { join } from 'node:path'
import type { Secrets } from '../../../platform/contract.ts'
import type { CredentialProvider, ProviderCredential } from '../model/credentials.ts'
import { KeyStore } from './key-store.ts'

/** The person's own key for the model. */
export class ProviderSecretStore extends KeyStore implements CredentialProvider {
  constructor(folder: string, secrets: Secrets) {
    super({
      secrets,
      path: join(folder, 'secrets.json'),
      member: 'providerKey',
      variable: 'ANTHROPIC_API_KEY',
      sealingFailure: 'This Mac could not encrypt the provider key. Check Keychain access and try again.',
    })
  }

  async getCredential(): Promise<ProviderCredential | null> {
    const apiKey = await this.getApiKey()
    return apiKey ? { apiKey, onAnswer: answer => this.noteAnswer(answer) } : null
  }
}
