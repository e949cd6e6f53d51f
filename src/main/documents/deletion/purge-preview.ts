/*
 * Adds up the bytes under each purge class one after another, so that the person sees the sizes
 * before deleting. A set of file identities is shared by all classes, and a path met a second time
 * under another name adds nothing. Folders are walked first and their files measured afterwards in
 * batches.
 */
import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { PURGE_CLASS_IDS, type PurgePreview } from '../../../shared/files.ts'
import type { PathResolver } from '../../paths/index.ts'
import { fileIdentity } from '../file-access.ts'
import { purgeClassPaths } from './purge-classes.ts'

/** Past this many entries under one path, the size so far is returned: the person is waiting. */
const MAX_WALK_ENTRIES = 200_000
const STATS_AT_ONCE = 256

/** How much a purge would delete. Whatever cannot be read counts as nothing. */
export async function purgePreview(paths: PathResolver): Promise<PurgePreview> {
  const classPaths = purgeClassPaths(paths)
  // On a Mac "Partitions" and "partitions" are one folder.
  const counted = new Set<string>()
  const classes: PurgePreview['classes'] = []
  for (const id of PURGE_CLASS_IDS) {
    let bytes = 0
    for (const path of classPaths[id]) {
      const stats = await statsOf(path)
      if (!stats || counted.has(fileIdentity(stats))) continue
      counted.add(fileIdentity(stats))
      // A listed path that is itself a link is followed, because stat looks at its target. Links
      // found inside a folder are not.
      bytes += stats.isFile() ? stats.size : await sizeOfFolder(path)
    }
    classes.push({ id, bytes })
  }
  const totalBytes = classes.reduce((sum, { bytes }) => sum + bytes, 0)
  return { classes, totalBytes, workspacePath: paths.workspace, worktreesPath: paths.managedWorktrees }
}

async function sizeOfFolder(root: string): Promise<number> {
  const folders = [root]
  const files: string[] = []
  let room = MAX_WALK_ENTRIES
  for (let folder = folders.pop(); folder && room > 0; folder = folders.pop()) {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
    for (const entry of entries.slice(0, room)) {
      // A link is neither a folder nor a file to these checks, so it is skipped and the walk
      // cannot run in circles.
      if (entry.isDirectory()) folders.push(join(folder, entry.name))
      else if (entry.isFile()) files.push(join(folder, entry.name))
    }
    // The full count is taken off even if the slice was shorter, so room may fall below zero,
    // which ends the walk.
    room -= entries.length
  }
  let bytes = 0
  // Limits how many stat calls run together: 600 files take three rounds, of 256, 256 and 88.
  for (let at = 0; at < files.length; at += STATS_AT_ONCE) {
    for (const stats of await Promise.all(files.slice(at, at + STATS_AT_ONCE).map(statsOf)))
      bytes += stats?.size ?? 0
  }
  return bytes
}

const statsOf = (path: string) => stat(path).catch(() => null)
