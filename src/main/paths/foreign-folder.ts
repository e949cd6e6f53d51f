import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { type PathResolver, PENDING_REMOTE_DELETION_FILE } from './path-resolver.ts'

/**
 * Whether the data folder is somebody's own, named by mistake in ORVO_USER_DATA. A start empties part of the data
 * folder and a purge all of it, so such a folder is never taken over.
 */
export function isForeignFolder(paths: PathResolver): boolean {
  const signsOfUse = [
    paths.bootLedgerFile,
    paths.settingsFile,
    paths.appDb,
    paths.entitiesDb,
    paths.mainLog,
    join(paths.root, PENDING_REMOTE_DELETION_FILE),
    join(paths.root, 'Partitions'),
  ]
  if (signsOfUse.some(path => existsSync(path))) return false
  // A first start that was cut short leaves only folders; the system adds entries of its own.
  const isOurs = (name: string) =>
    paths.managedDirectories.includes(join(paths.root, name)) || ['.DS_Store', 'lost+found'].includes(name)
  return !entriesOf(paths.root).every(isOurs)
}

function entriesOf(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return [] // Not made yet. If it cannot be made or read, preparing it fails and says why.
  }
}
