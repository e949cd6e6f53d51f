import { execFile } from 'node:child_process'
import { childEnvironment } from '../../../node/child-environment.ts'
import { fault } from '../../fault.ts'
import { type KeyStore, wholeKey } from './sealing.ts'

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
