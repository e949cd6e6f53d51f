import { join } from 'node:path'
import type { Secrets } from '../../../platform/contract.ts'
import { KeyStore } from './key-store.ts'

const MIN_LENGTH = 20

/** The person's own key for turning speech into text. */
export class VoiceSecretStore extends KeyStore {
  constructor(folder: string, secrets: Secrets) {
    super({
      secrets,
      path: join(folder, 'voice-secrets.json'),
      member: 'openaiKey',
      variable: 'OPENAI_API_KEY',
      sealingFailure: 'This Mac could not encrypt the OpenAI key. Check Keychain access and try again.',
    })
  }

  protected override async seal(key: string) {
    if (key.trim().length < MIN_LENGTH) throw new Error('That OpenAI API key is incomplete.')
    return super.seal(key)
  }
}
