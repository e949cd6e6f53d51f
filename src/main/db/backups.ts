import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { replaceFileSync } from '../../node/replace-file.ts'
import type { DbHandle } from './handle.ts'

export const BACKUP_PREFIX = 'pre-migration-'
const BACKUP_SUFFIX = '.sqlite'

/** Writes a whole and compact copy of the database as it stands before migration `version`. */
export function backupDatabase(db: DbHandle, folder: string, version: number, at: number): string {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const path = join(folder, `${BACKUP_PREFIX}${version}-${at}${BACKUP_SUFFIX}`)
  rmSync(path, { force: true })
  // SQLite accepts an empty file as the target and would let others read one that it makes itself.
  writeFileSync(path, '', { mode: 0o600 })
  try {
    db.prepare('VACUUM INTO ?').run(path)
  } catch (error) {
    rmSync(path, { force: true })
    throw error
  }
  return path
}

/** Deletes all but the newest `keep` backups, of which `latest` is always one, and answers their names. */
export function pruneBackups(folder: string, keep: number, latest?: string): string[] {
  if (!existsSync(folder)) return []
  const older = readdirSync(folder)
    .filter(name => name.startsWith(BACKUP_PREFIX) && name.endsWith(BACKUP_SUFFIX) && name !== latest)
    .sort()
    .reverse()
  const surplus = older.slice(latest === undefined ? keep : Math.max(0, keep - 1))
  for (const name of surplus) rmSync(join(folder, name), { force: true })
  return surplus
}

/** Puts a backup in the place of a closed database. */
export function restoreBackup(databasePath: string, backupPath: string): void {
  replaceFileSync(databasePath, readFileSync(backupPath), {
    // A log left beside the copy would be replayed over it.
    beforeRename() {
      for (const companion of ['-wal', '-shm']) rmSync(databasePath + companion, { force: true })
    },
  })
}
