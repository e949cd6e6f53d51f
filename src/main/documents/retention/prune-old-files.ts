import type { Stats } from 'node:fs'
import { join } from 'node:path'
import { removeTree } from '../../../node/remove-tree.ts'
import { namesIn, statOwn } from '../file-access.ts'
import { DAY_MS, LOG_RETENTION_DAYS, TEMP_RETENTION_MS } from './retention-policy.ts'

/** Such as "main.log.3". The log that is being written has no number. */
const ROTATED_LOG = /^[a-z0-9-]+\.log\.\d+$/

export const pruneRotatedLogs = (folder: string, now: number): Promise<number> =>
  prune(folder, ROTATED_LOG, stats => stats.isFile() && stats.mtimeMs < now - LOG_RETENTION_DAYS * DAY_MS)

/** Removes the folders whose names begin so, which remain when Orvo is killed at its work. */
export const pruneTempFolders = (folder: string, prefix: string, now: number): Promise<number> =>
  prune(
    folder,
    new RegExp(`^${prefix}`),
    stats => stats.isDirectory() && stats.mtimeMs < now - TEMP_RETENTION_MS,
  )

async function prune(folder: string, names: RegExp, isDue: (stats: Stats) => boolean): Promise<number> {
  let removed = 0
  for (const name of (await namesIn(folder)).filter(name => names.test(name))) {
    const path = join(folder, name)
    const stats = await statOwn(path)
    // What cannot be removed is met again by the next sweep.
    if (stats && isDue(stats) && (await removeTree(path))) removed++
  }
  return removed
}
