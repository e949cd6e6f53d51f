import { keyFile } from './key-file.ts'
import { keychain } from './keychain.ts'
import type { KeyStore } from './sealing.ts'

/**
 * The login keychain on a Mac, else a file. A hidden build from source, which is a test, uses the file there too: macOS
 * looks for that keychain below HOME, finds none in a test's empty one, and shows a box that can reset the person's.
 */
export function keyStore(file: string, packaged: boolean, env: NodeJS.ProcessEnv): KeyStore {
  const isTest = !packaged && env.ORVO_E2E_WINDOW_MODE === 'hidden'
  return process.platform === 'darwin' && !isTest ? keychain() : keyFile(file)
}
