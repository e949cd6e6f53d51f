import { TRPCError } from '@trpc/server'
import * as z from 'zod'
import type { Secrets } from '../../../platform/contract.ts'
import type { SecretStatus } from '../../../shared/accounts.ts'
import { createLogger } from '../../log/index.ts'
import { CURRENT_ENVELOPE_VERSION, openSecret, sealedEnvelope, sealSecret } from './sealed-envelope.ts'
import { SecretFile } from './secret-file.ts'

export interface KeyStoreOptions {
  secrets: Secrets
  path: string
  /** What the key is called in the file. */
  member: string
  /** The environment variable that may hold the key instead. */
  variable: string
  sealingFailure: string
}

const log = createLogger('keychain')

const storedKey = (member: string) =>
  z
    .looseObject({
      version: z.literal(1),
      lastValidatedAt: z.number().nullable(),
      /** Set while the provider refuses the key. */
      rejected: z.boolean().optional(),
    })
    .refine(stored => sealedEnvelope.safeParse(stored[member]).success)
type StoredKey = z.infer<ReturnType<typeof storedKey>>

/** A provider's key that the person brought. It lies sealed, and is opened anew for each use. */
export class KeyStore {
  readonly #options: KeyStoreOptions
  readonly #file: SecretFile<StoredKey>

  constructor(options: KeyStoreOptions) {
    this.#options = options
    this.#file = new SecretFile(options.path, storedKey(options.member))
  }

  async status(): Promise<SecretStatus> {
    const stored = await this.#file.read()
    if (!stored) return statusOf(this.#environmentKey() ? 'ready' : 'absent')
    if (!(await this.getApiKey())) return statusOf('unavailable')
    return statusOf(stateOf(stored), stored.lastValidatedAt)
  }

  /** A stored key counts even when it cannot be opened: another one from the environment would be a surprise. */
  async getApiKey(): Promise<string | null> {
    const { secrets, member } = this.#options
    const stored = await this.#file.read()
    return stored ? openSecret(secrets, stored[member]) : this.#environmentKey()
  }

  async setApiKey(text: string): Promise<SecretStatus> {
    await this.#file.change(() => this.seal(text))
    return statusOf('ready')
  }

  /** Takes the key out of the environment, where every program that we start could read it. */
  async importEnvironmentIfNeeded(): Promise<void> {
    const key = this.#environmentKey()
    if (!key) return
    try {
      // Checked inside the file's write queue: the person may be storing a key right now, and theirs wins.
      const isImported = await this.#file.change(async stored => (stored ? null : this.seal(key)))
      if (isImported) delete process.env[this.#options.variable]
    } catch (error) {
      // The key stays where it is, and works from there.
      log.error('keychain.import_failed', error)
    }
  }

  /** Notes that the key has just worked. One from the environment leaves no note. */
  async markValidated(): Promise<SecretStatus> {
    const now = Date.now()
    await this.#file.change(async stored =>
      stored && (await this.getApiKey()) ? this.#record(stored[this.#options.member], now) : null,
    )
    const status = await this.status()
    return status.state === 'ready' ? statusOf('validated', now) : status
  }

  /** Takes every answer of the provider, and writes down when it begins or ceases to refuse the key. Never fails. */
  async noteAnswer({ ok, status }: Pick<Response, 'ok' | 'status'>): Promise<void> {
    const rejected = status === 401
    // Any other failure says nothing about the key. A network that blocks the request answers 403, too.
    if (!ok && !rejected) return
    const state = rejected ? 'rejected' : 'validated'
    try {
      await this.#file.change(async stored =>
        stored && stateOf(stored) !== state
          ? { ...stored, rejected, lastValidatedAt: rejected ? null : Date.now() }
          : null,
      )
    } catch (error) {
      log.error('keychain.answer_not_noted', error)
    }
  }

  clear(): Promise<void> {
    return this.#file.remove()
  }

  protected async seal(text: string): Promise<StoredKey> {
    const { secrets, sealingFailure } = this.#options
    const key = text.trim()
    if (!/^[!-~]+$/.test(key)) {
      // Characters that no HTTP header can carry are usually invisible ones that were copied with the key.
      const message = 'That key contains a character that cannot be part of a key. Copy it again.'
      throw new TRPCError({ code: 'BAD_REQUEST', message })
    }
    const envelope = await sealSecret(secrets, key)
    if (!envelope) throw new Error(sealingFailure)
    return this.#record(envelope, null)
  }

  #record(envelope: unknown, lastValidatedAt: number | null): StoredKey {
    return { version: 1, [this.#options.member]: envelope, lastValidatedAt }
  }

  #environmentKey(): string | null {
    return process.env[this.#options.variable]?.trim() || null
  }
}

/** Of a key that can be opened. */
function stateOf({ rejected, lastValidatedAt }: StoredKey): 'ready' | 'validated' | 'rejected' {
  if (rejected) return 'rejected'
  return lastValidatedAt === null ? 'ready' : 'validated'
}

const statusOf = (state: SecretStatus['state'], lastValidatedAt: number | null = null): SecretStatus => ({
  state,
  envelopeVersion: CURRENT_ENVELOPE_VERSION,
  lastValidatedAt,
})
