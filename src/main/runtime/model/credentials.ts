/*
 * Holds the person's own model key, their voice key and their account, and hands out three views
 * of them. The constructor builds the stores over one folder and one `Secrets`, then derives from
 * them the credential for the model and the `auth` object. `services` wraps the same stores in
 * handlers for the interface. Since the model client is told to invalidate its credential when the
 * key or the sign-in changes, it has to be passed in there. Key tests run against the provider,
 * and a key is marked as validated only after its test has passed.
 */
import { TRPCError } from '@trpc/server'
import type { Secrets } from '../../../platform/contract.ts'
import { DEFAULT_ACCOUNT_ORIGIN } from '../../../shared/brand.ts'
import { turnFailure } from '../../../shared/daemon/turn-failure.ts'
import { ManagedAccountStore } from '../../agent/account/managed-account-store.ts'
import type { AnthropicClient } from '../../agent/model/anthropic-client.ts'
import { type CredentialProvider, firstAvailableCredential } from '../../agent/model/credentials.ts'
import { ProviderSecretStore } from '../../agent/secrets/provider-secret-store.ts'
import { VoiceSecretStore } from '../../agent/secrets/voice-secret-store.ts'
import { OpenAITranscriptionService } from '../../agent/voice/openai-transcription.ts'
import type { Auth } from '../../ipc/procedure-context.ts'
import type { Services } from '../../ipc/services.ts'

export interface CredentialsOptions {
  /** Where the sealed files lie. */
  folder: string
  secrets: Secrets
  env: NodeJS.ProcessEnv
}

/** The person's keys and their account, and what the interface can do with them. */
export class Credentials {
  readonly auth: Auth
  /** The account pays for the model before the person's own key does. */
  readonly forModel: CredentialProvider
  readonly account: ManagedAccountStore
  readonly #ownKey: ProviderSecretStore
  readonly #voiceSecrets: VoiceSecretStore

  constructor({ folder, secrets, env }: CredentialsOptions) {
    // An unset variable gives the default origin. A set one is trimmed and loses its trailing
    // slashes, so `host/app//` becomes `host/app`.
    this.account = new ManagedAccountStore({ folder, secrets, origin: resolveOrigin(env) })
    this.#ownKey = new ProviderSecretStore(folder, secrets)
    this.#voiceSecrets = new VoiceSecretStore(folder, secrets)
    this.forModel = firstAvailableCredential(this.account, this.#ownKey)
    // Only the own key is reported here: session and bearer token are null even when the account
    // is signed in.
    this.auth = {
      accountSession: () => null,
      bearerToken: async () => null,
      byoKey: () => this.#ownKey.status(),
    }
  }

  /** Seals the keys that came in through the environment. */
  async importKeys(): Promise<void> {
    await this.#voiceSecrets.importEnvironmentIfNeeded()
    await this.#ownKey.importEnvironmentIfNeeded()
  }

  services(model: AnthropicClient): Pick<Services, 'secrets' | 'account' | 'audio'> {
    // Taken into locals because the shorthand methods below have their own `this`, which is the
    // object literal and not this class.
    const [account, ownKey, voiceSecrets] = [this.account, this.#ownKey, this.#voiceSecrets]
    const transcription = new OpenAITranscriptionService(voiceSecrets)
    return {
      secrets: {
        byoKeyStatus: () => ownKey.status(),
        async setByoKey(key) {
          const status = await ownKey.setApiKey(key)
          // Comes after the store has settled: if saving throws, the client keeps the credential
          // it had.
          model.invalidateCredential()
          return status
        },
        async clearByoKey() {
          await ownKey.clear()
          model.invalidateCredential()
        },
        async testConnection() {
          // Tests the own key itself, not `forModel`, where the account comes first and could
          // answer in its place.
          const verdict = await model.validateCredential(ownKey)
          if (!verdict.ok) throw keyTestFailure(verdict)
          return ownKey.markValidated()
        },
      },
      account: {
        status: () => account.status(),
        requestSignIn: email => account.requestSignIn(email),
        async pollSignIn(handle) {
          const poll = await account.pollSignIn(handle)
          // Polls that end in any other state leave the client's credential alone.
          if (poll.state === 'approved') model.invalidateCredential()
          return poll
        },
        async signOut() {
          await account.signOut()
          model.invalidateCredential()
        },
        async refresh() {
          account.invalidateAllowance()
          return account.status()
        },
      },
      audio: {
        status: () => voiceSecrets.status(),
        setApiKey: key => voiceSecrets.setApiKey(key),
        clearApiKey: () => voiceSecrets.clear(),
        async testConnection(signal) {
          // A failed test rejects here with its own error, so the key stays unmarked.
          await transcription.testConnection(signal)
          return voiceSecrets.markValidated()
        },
        transcribe: recording => transcription.transcribe(recording),
      },
    }
  }
}

/** The person has to know whether their key is at fault. The provider's own words are no sentence for them. */
function keyTestFailure({ status, message }: { status?: number; message: string }): TRPCError {
  // Only `key_rejected` blames the key; every other kind of failure gets the second sentence.
  const sentence =
    turnFailure(message, status).kind === 'key_rejected'
      ? 'Anthropic rejected that key. Check that it is whole and still valid.'
      : 'The key could not be checked with Anthropic. Check your connection and try again.'
  return new TRPCError({ code: 'BAD_GATEWAY', message: sentence, cause: new Error(message) })
}

/** Paths are appended to it. Set to nothing, it turns accounts off. */
const resolveOrigin = ({ ORVO_ACCOUNT_ORIGIN = DEFAULT_ACCOUNT_ORIGIN }: NodeJS.ProcessEnv): string =>
  ORVO_ACCOUNT_ORIGIN.trim().replace(/\/+$/, '')
