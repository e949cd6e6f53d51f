import {
  closeSync,
  constants,
  copyFileSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readdirSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { syncDirectorySync } from '../../../node/replace-file.ts'
import type { DbHandle } from '../sqlite/handle.ts'

const BACKUP_PREFIX = 'pre-migration-'
const BACKUP_SUFFIX = '.sqlite'
const UNFINISHED = '.unfinished'

/** Writes a whole and compact copy of the database as it stands before migration `version`. */
export function backupDatabase(db: DbHandle, folder: string, version: number, at: number): string {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  discardUnfinished(folder)
  const path = join(folder, `${BACKUP_PREFIX}${version}-${at}${BACKUP_SUFFIX}`)
  try {
    // SQLite accepts an empty file as the target and would let others read one that it makes itself.
    writeFileSync(path + UNFINISHED, '', { mode: 0o600 })
    db.prepare('VACUUM INTO ?').run(path + UNFINISHED)
    renameSync(path + UNFINISHED, path)
  } catch (error) {
    discardUnfinished(folder)
    throw error
  }
  return path
}

/** A process killed half-way leaves half of a copy, and a journal beside it. */
function discardUnfinished(folder: string): void {
  for (const name of readdirSync(folder))
    if (name.includes(UNFINISHED)) rmSync(join(folder, name), { force: true })
}

/** Deletes all but the newest `keep` backups, of which `latest` is always one, and returns their names. */
export function pruneBackups(folder: string, keep: number, latest: string): string[] {
  const older = readdirSync(folder)
    .filter(name => name.startsWith(BACKUP_PREFIX) && name.endsWith(BACKUP_SUFFIX) && name !== latest)
    .sort((a, b) => timeOf(b) - timeOf(a))
  const surplus = older.slice(Math.max(0, keep - 1))
  for (const name of surplus) rmSync(join(folder, name), { force: true })
  return surplus
}

/** By their names alone, version 13 would come before version 7. */
const timeOf = (name: string): number => Number.parseInt(name.slice(name.lastIndexOf('-') + 1), 10)

/** Puts a copy of a backup in the place of a closed database, whole or not at all. */
export function restoreBackup(databasePath: string, backupPath: string): void {
  const copy = `${databasePath}.restored`
  try {
    // Where the file system can clone files, this needs no room on a disk that may be full.
    copyFileSync(backupPath, copy, constants.COPYFILE_FICLONE)
    flushFile(copy)
    // A write-ahead log left beside the copy would be replayed over it.
    for (const sidecar of ['-wal', '-shm']) rmSync(databasePath + sidecar, { force: true })
    renameSync(copy, databasePath)
  } catch (error) {
    rmSync(copy, { force: true })
    throw error
  }
  syncDirectorySync(dirname(databasePath))
}

function flushFile(path: string): void {
  const file = openSync(path, 'r+')
  try {
    fsyncSync(file)
  } finally {
    closeSync(file)
  }
}
