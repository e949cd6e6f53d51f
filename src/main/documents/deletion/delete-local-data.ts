import { lstat, rmdir } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { removeTree } from '../../../node/remove-tree.ts'
import { SCRATCH_PREFIX } from '../../../node/sandbox/scratch-folder.ts'
import { type PathResolver, PENDING_REMOTE_DELETION_FILE } from '../../paths/index.ts'
import { errorCode, namesIn, statOwn } from '../file-access.ts'
import { OFFICE_TEMP_PREFIX } from '../office/temp-prefix.ts'
import { purgeClassPaths } from './purge-classes.ts'

/** What documents and confined commands leave in the system's temporary folder. */
const TEMP_SCRATCH_PREFIXES = [OFFICE_TEMP_PREFIX, SCRATCH_PREFIX]

interface LocalDeletionOutcome {
  removed: number
  /** What could not be removed. */
  failed: string[]
  keptPendingMarker: boolean
}

/**
 * Deletes all that the application keeps on this machine, but for the data folder itself. Nothing may write there any
 * more. What is most private goes first, in case somebody pulls the plug.
 */
export async function deleteLocalData(
  paths: PathResolver,
  { temporaryFolder = tmpdir() } = {},
): Promise<LocalDeletionOutcome> {
  const outcome: LocalDeletionOutcome = { removed: 0, failed: [], keptPendingMarker: false }
  const { tasks, backups, files, workspace, logs, credentials, browser, worktrees } = purgeClassPaths(paths)
  // The database after its backups and the logs of tasks: beside those, the next start would take it for lost.
  const named = [backups, tasks, files, workspace, logs, credentials, browser, worktrees].flat()
  for (const path of named) await remove(path, outcome)
  // Stays while another release channel has its trees in it.
  await rmdir(dirname(paths.managedWorktrees)).catch(() => {})

  for (const name of await namesIn(paths.root)) {
    if (name === PENDING_REMOTE_DELETION_FILE) outcome.keptPendingMarker = true
    else await remove(join(paths.root, name), outcome)
  }
  await deleteTempScratch(temporaryFolder, outcome)
  return outcome
}

async function deleteTempScratch(folder: string, outcome: LocalDeletionOutcome): Promise<void> {
  for (const name of await namesIn(folder)) {
    const path = join(folder, name)
    const isNamedSo = TEMP_SCRATCH_PREFIXES.some(prefix => name.startsWith(prefix))
    if (isNamedSo && (await statOwn(path))) await remove(path, outcome)
  }
}

async function remove(path: string, outcome: LocalDeletionOutcome): Promise<void> {
  // Much of what could be there never was.
  const isThere = await lstat(path).catch(error => errorCode(error) !== 'ENOENT')
  if (!isThere) return
  if (await removeTree(path)) outcome.removed++
  else outcome.failed.push(path)
}
