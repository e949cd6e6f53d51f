import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { errMessage } from '../../../shared/err-message.ts'
import type { Secrets } from '../../contract.ts'
import { fault } from '../../fault.ts'
import { log } from '../../log.ts'

const VERSION = 1
const CIPHER = 'aes-256-gcm'
const KEY_BYTES = 32
const NONCE_BYTES = 12
const TAG_BYTES = 16
const HEADER_BYTES = 1 + NONCE_BYTES + TAG_BYTES

/** Where the encryption key is stored. Both operations fail when a key exists but is unsafe or unreadable. */
export interface KeyStore {
  read(): Promise<Buffer | null>
  /** Keeps the key unless there is one already. */
  keep(key: Buffer): Promise<void>
}

/** Seals texts: one byte of version, the nonce, the tag, and the ciphertext. */
export function sealing(store: KeyStore): Secrets {
  return {
    async available() {
      try {
        await store.read()
        return true
      } catch (error) {
        log('warn', 'platform.secrets_unavailable', { reason: errMessage(error) })
        return false
      }
    },
    async encrypt(text) {
      let key = await store.read()
      if (!key) {
        await store.keep(randomBytes(KEY_BYTES))
        // Another process may have stored its key first, so read back the one that was kept.
        key = await store.read()
      }
      if (!key) throw fault('FAILED', 'The key for stored secrets could not be kept.')
      const nonce = randomBytes(NONCE_BYTES)
      const sealer = createCipheriv(CIPHER, key, nonce)
      const sealed = Buffer.concat([sealer.update(text, 'utf8'), sealer.final()])
      return Buffer.concat([Buffer.of(VERSION), nonce, sealer.getAuthTag(), sealed])
    },
    async decrypt(bytes) {
      const key = await store.read()
      if (!key) throw fault('FAILED', 'The key for stored secrets is missing.')
      const foreign = 'These bytes were not sealed with this key.'
      if (bytes.length < HEADER_BYTES || bytes[0] !== VERSION) throw fault('BAD_INPUT', foreign)
      const opener = createDecipheriv(CIPHER, key, bytes.subarray(1, 1 + NONCE_BYTES))
      opener.setAuthTag(bytes.subarray(1 + NONCE_BYTES, HEADER_BYTES))
      try {
        return Buffer.concat([opener.update(bytes.subarray(HEADER_BYTES)), opener.final()]).toString('utf8')
      } catch (error) {
        throw fault('BAD_INPUT', foreign, error)
      }
    },
  }
}

export function wholeKey(bytes: Buffer): Buffer {
  if (bytes.length !== KEY_BYTES) throw fault('FAILED', 'The key for stored secrets is damaged.')
  return bytes
}
