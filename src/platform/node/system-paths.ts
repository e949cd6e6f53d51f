import { homedir } from 'node:os'
import { isAbsolute, join } from 'node:path'

export interface SystemPaths {
  /** Where applications keep their data. */
  appData: string
  /** Outside every data root: the single-instance lock, the dialog engine's profile, a downloaded update. */
  cache: string
  /** The file of the key that seals secrets, where no keychain holds it. */
  secretKey: string
}

/** Where things lie on this system. Nothing is made here. */
export function systemPaths(env: NodeJS.ProcessEnv, os: NodeJS.Platform = process.platform): SystemPaths {
  const home = env.HOME || homedir()
  // A relative folder in one of these variables counts as none.
  const folder = (named: string | undefined, usual: string) =>
    named && isAbsolute(named) ? named : join(home, usual)
  const secretKey = join(folder(env.XDG_DATA_HOME, '.local/share'), 'orvo/secret.key')
  if (os === 'darwin') {
    return {
      appData: join(home, 'Library/Application Support'),
      cache: join(home, 'Library/Caches/com.orvo.desktop'),
      secretKey,
    }
  }
  return {
    appData: folder(env.XDG_CONFIG_HOME, '.config'),
    cache: join(folder(env.XDG_CACHE_HOME, '.cache'), 'orvo'),
    secretKey,
  }
}
