/*
 * Keeps the sealed credentials of connectors in one JSON file under the user data folder, keyed by
 * reference. Nothing is cached: each call that needs the file reads it afresh, and a change
 * replaces it as a whole. `withSecret` opens an envelope and hands the text to a callback.
 * `setSecret` has to come before `setSecretLabel`, which ignores a reference that has no token.
 */
import { mkdirSync, readFileSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import * as z from 'zod'
import { replaceFileSync } from '../../../node/replace-file.ts'
import type { Secrets } from '../../../platform/contract.ts'
import { openSecret, sealSecret } from '../../agent/secrets/sealed-envelope.ts'
import type { SecretProvider } from './secret-provider.ts'

/**
 * Labels that do not fit become `undefined`, so that they do not cost the tokens beside them; any
 * other misfit makes the parse throw. The envelopes stay `unknown` until `openSecret` gets them.
 */
const storedSecrets = z.object({
  version: z.literal(1),
  values: z.record(z.string(), z.unknown()),
  labels: z.record(z.string(), z.string()).optional().catch(undefined),
})
type StoredSecrets = z.infer<typeof storedSecrets>

/** The tokens that the person pasted, sealed. The small file is read and written in one step, so no change is lost. */
export class ConnectorSecretStore implements SecretProvider {
  readonly #path: string
  readonly #secrets: Secrets

  constructor(userDataRoot: string, secrets: Secrets) {
    this.#path = join(userDataRoot, 'connector-secrets.json')
    this.#secrets = secrets
  }

  async hasSecret(reference: string): Promise<boolean> {
    return reference in this.#read().values
  }

  async secretLabel(reference: string): Promise<string | null> {
    return this.#read().labels?.[reference] ?? null
  }

  async withSecret<T>(reference: string, use: (secret: string) => Promise<T>): Promise<T> {
    const envelope = this.#read().values[reference]
    if (envelope === undefined) throw new Error('That connector is not connected.')
    const secret = await openSecret(this.#secrets, envelope)
    if (secret === null) throw new Error('That connector credential must be re-entered.')
    return use(secret)
  }

  async setSecret(reference: string, value: string): Promise<void> {
    // Sealing is awaited before the file is read. From the read to the write nothing is awaited,
    // so no other call in this process can make a change that this one would overwrite.
    const envelope = await sealSecret(this.#secrets, value.trim())
    if (!envelope) throw new Error('This Mac could not encrypt the connector credential.')
    const stored = this.#read()
    this.#write({ ...stored, values: { ...stored.values, [reference]: envelope } })
  }

  async setSecretLabel(reference: string, label: string): Promise<void> {
    const stored = this.#read()
    if (reference in stored.values)
      this.#write({ ...stored, labels: { ...stored.labels, [reference]: label } })
  }

  async revokeSecret(reference: string): Promise<void> {
    const stored = this.#read()
    delete stored.values[reference]
    delete stored.labels?.[reference]
    // With the last token the whole file goes, labels included. `force` lets a revoke succeed when
    // there is no file.
    if (Object.keys(stored.values).length > 0) this.#write(stored)
    else rmSync(this.#path, { force: true })
  }

  #read(): StoredSecrets {
    try {
      return storedSecrets.parse(JSON.parse(readFileSync(this.#path, 'utf8')))
    } catch {
      return { version: 1, values: {} } // Missing or damaged: the person pastes the token again.
    }
  }

  #write(stored: StoredSecrets): void {
    mkdirSync(dirname(this.#path), { recursive: true, mode: 0o700 })
    replaceFileSync(this.#path, JSON.stringify(stored))
  }
}
