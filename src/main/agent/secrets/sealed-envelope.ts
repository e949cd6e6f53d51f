import * as z from 'zod'
import type { Secrets } from '../../../platform/contract.ts'
import { createLogger, MAIN_EVENTS } from '../../log/index.ts'

const log = createLogger('keychain')

export const CURRENT_ENVELOPE_VERSION = 1

/** A secret as it lies on disk. */
export const sealedEnvelope = z.object({
  ciphertext: z.string(),
  version: z.literal(CURRENT_ENVELOPE_VERSION),
})
export type SealedEnvelope = z.infer<typeof sealedEnvelope>

/** Null when this machine cannot seal anything. */
export async function sealSecret(secrets: Secrets, text: string): Promise<SealedEnvelope | null> {
  if (!(await secrets.available())) {
    log.warn(MAIN_EVENTS.keychainWriteRefused, { reason: 'encryption-unavailable' })
    return null
  }
  try {
    const sealed = await secrets.encrypt(text)
    return { ciphertext: Buffer.from(sealed).toString('base64'), version: CURRENT_ENVELOPE_VERSION }
  } catch (error) {
    log.error(MAIN_EVENTS.keychainWriteRefused, error, { reason: 'encrypt-failed' })
    return null
  }
}

/** Takes whatever lay on the disk. Null when no secret can be read from it, here or now. */
export async function openSecret(secrets: Secrets, stored: unknown): Promise<string | null> {
  const { data: envelope } = sealedEnvelope.safeParse(stored)
  if (!envelope) return null
  const text = await secrets.decrypt(Buffer.from(envelope.ciphertext, 'base64')).catch(() => '')
  if (isRecoveredSecret(text)) return text
  // Without a keychain nothing is wrong with the secret itself.
  if (await secrets.available()) log.warn(MAIN_EVENTS.keychainDecryptFailed, { version: envelope.version })
  return null
}

/** A keychain with the wrong key can return garbage in place of failing; that is not taken for a secret. */
const isRecoveredSecret = (text: string): boolean => /^[^\u0100-\uffff]+$/.test(text)
