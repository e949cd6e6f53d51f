import { join, normalize, resolve, sep } from 'node:path'
import type { ReleaseChannel } from '../../shared/settings/settings.ts'

const CHANNEL_DIR_SUFFIX: Record<ReleaseChannel, string> = {
  stable: '',
  beta: ' Beta',
  canary: ' Canary',
  dev: ' Dev',
}

/** Folders whose files another program copies about: a database there is sooner or later damaged. */
const SYNC_FOLDER_MARKERS = [
  'library/mobile documents',
  'library/cloudstorage',
  '/dropbox/',
  '/google drive/',
  '/googledrive/',
  '/onedrive/',
  '/box sync/',
  '/pcloud drive/',
  '/sync.com/',
  '/nextcloud/',
  '/syncthing/',
]

type LocationVerdict =
  { accepted: true } | { accepted: false; reason: 'inside-app-bundle' | 'file-sync-folder'; detail: string }

/** Where this build keeps everything durable. It may still be refused: see `classifyUserDataLocation`. */
export function resolveUserData(
  env: NodeJS.ProcessEnv,
  channel: ReleaseChannel,
  appName: string,
  appDataFolder: string,
): string {
  const override = env.ORVO_USER_DATA?.trim()
  return override ? resolve(override) : join(appDataFolder, appName + CHANNEL_DIR_SUFFIX[channel])
}

/** Judges a folder by its path alone, so that nothing is made in a refused one. */
export function classifyUserDataLocation(dir: string, appPath: string): LocationVerdict {
  const below = (folder: string) => normalize(folder + sep)
  if (/\.app([/\\]|$)/i.test(dir) || below(dir).startsWith(below(appPath))) {
    return { accepted: false, reason: 'inside-app-bundle', detail: dir }
  }
  const path = (dir + sep).replaceAll('\\', '/').toLowerCase()
  if (SYNC_FOLDER_MARKERS.some(marker => path.includes(marker))) {
    return { accepted: false, reason: 'file-sync-folder', detail: dir }
  }
  return { accepted: true }
}
