import { execFile } from 'node:child_process'
import { createCipheriv, createDecipheriv, randomBytes, randomUUID } from 'node:crypto'
import { link, mkdir, open, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { childEnvironment } from '../../node/child-environment.ts'
import { syncDirectory } from '../../node/replace-file.ts'
import { errMessage } from '../../shared/err-message.ts'
import type { Secrets } from '../contract.ts'
import { fault } from '../fault.ts'
import { log } from '../log.ts'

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

/**
 * The login keychain on a Mac, else a file. A hidden build from source, which is a test, uses the file there too: macOS
 * looks for that keychain below HOME, finds none in a test's empty one, and shows a box that can reset the person's.
 */
export function keyStore(file: string, packaged: boolean, env: NodeJS.ProcessEnv): KeyStore {
  const isTest = !packaged && env.ORVO_E2E_WINDOW_MODE === 'hidden'
  return process.platform === 'darwin' && !isTest ? keychain() : keyFile(file)
}

/** The key in a file that only its owner may read. */
export function keyFile(path: string): KeyStore {
  return {
    async read() {
      const file = await open(path, 'r').catch((error: NodeJS.ErrnoException) => {
        if (error.code === 'ENOENT') return null
        throw error
      })
      if (!file) return null
      try {
        if ((await file.stat()).mode & 0o077) throw fault('FAILED', `Others may read the key file ${path}.`)
        return wholeKey(await file.readFile())
      } finally {
        await file.close()
      }
    },
    async keep(key) {
      const folder = dirname(path)
      await mkdir(folder, { recursive: true, mode: 0o700 })
      // Written to a temporary file and hard-linked: the key file appears whole, and never replaces another.
      const aside = `${path}.${randomUUID()}`
      try {
        const file = await open(aside, 'wx', 0o600)
        try {
          await file.writeFile(key)
          await file.sync()
        } finally {
          await file.close()
        }
        await link(aside, path).catch((error: NodeJS.ErrnoException) => {
          if (error.code !== 'EEXIST') throw error
        })
      } finally {
        await rm(aside, { force: true })
      }
      await syncDirectory(folder)
    },
  }
}

/** The exit code of `security` for an item that the keychain does not have. */
const ITEM_NOT_FOUND = 44

/** The key in the login keychain of a Mac. */
export function keychain(program = '/usr/bin/security'): KeyStore {
  const item = '-s com.orvo.desktop.secrets -a orvo'
  const run = (args: string[], input = '') =>
    new Promise<string | null>((resolve, reject) => {
      const child = execFile(program, args, { env: childEnvironment() }, (error, output) => {
        if (!error) resolve(output)
        else if (error.code === ITEM_NOT_FOUND) resolve(null)
        // The original error is dropped: its message quotes the command and its output, and so the key.
        else reject(fault('FAILED', 'The login keychain could not be used.'))
      })
      // Writing fails when the program has already exited; its exit code reports that failure.
      child.stdin?.on('error', () => {}).end(input)
    })
  // Cached, because each keychain lookup starts a program and every model request decrypts a secret.
  let known: Buffer | null = null
  return {
    async read() {
      if (known) return known
      const text = await run(['find-generic-password', ...item.split(' '), '-w'])
      known = text === null ? null : wholeKey(Buffer.from(text.trim(), 'base64'))
      return known
    },
    async keep(key) {
      // Arguments can be seen by every program, standard input cannot. Without -U an existing key stays.
      await run(['-i'], `add-generic-password ${item} -w ${key.toString('base64')}\n`)
    },
  }
}

function wholeKey(bytes: Buffer): Buffer {
  if (bytes.length !== KEY_BYTES) throw fault('FAILED', 'The key for stored secrets is damaged.')
  return bytes
}
