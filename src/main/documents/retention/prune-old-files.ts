import type { Stats } from 'node:fs'
import { join } from 'node:path'
import { removeTree } from '../../../node/remove-tree.ts'
import { namesIn, statOwn } from '../file-access.ts'
import { OFFICE_TEMP_PREFIX } from '../office/temp-prefix.ts'
import { DAY_MS, LOG_RETENTION_DAYS, OFFICE_TEMP_RETENTION_MS } from './retention-policy.ts'

/** Such as "main.log.3". The log that is being written has no number. */
const ROTATED_LOG = /^[a-z0-9-]+\.log\.\d+$/
const OFFICE_TEMP = new RegExp(`^${OFFICE_TEMP_PREFIX}`)

export const pruneRotatedLogs = (folder: string, now: number): Promise<number> =>
  prune(folder, ROTATED_LOG, stats => stats.isFile() && stats.mtimeMs < now - LOG_RETENTION_DAYS * DAY_MS)

export const pruneOfficeTemp = (folder: string, now: number): Promise<number> =>
  prune(folder, OFFICE_TEMP, stats => stats.isDirectory() && stats.mtimeMs < now - OFFICE_TEMP_RETENTION_MS)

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
