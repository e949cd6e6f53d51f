import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { serialQueue } from '../../../../node/serial-queue.ts'
import { takeInObjects } from './new-objects.ts'
import { readSmallFile } from './repository.ts'
import { type GitSandbox, quoted, runSteps, withGit } from './run-git.ts'

const oneAtATime = serialQueue()

/** Mends what makes the person's own git fail after ours was killed beside a worktree. */
export const mendRepository = (commonGitDir: string): Promise<void> =>
  oneAtATime(async () => {
    const worktrees = join(commonGitDir, 'worktrees')
    for (const name of await readdir(worktrees).catch(() => [])) {
      const gitDir = join(worktrees, name)
      const objects = join(gitDir, 'orvo-objects')
      const hasObjects = (await readdir(objects).catch(() => [])).length > 0
      if (!hasObjects && !(await isUnfinished(gitDir))) continue
      await withGit({ writableRoots: [commonGitDir] }, async sandbox => {
        const remove = (folder: string) => runSteps(sandbox, [`rm -rf ${quoted(folder)}`])
        // Earlier versions moved the branch before they gave the repository the objects: this is the only copy.
        if (hasObjects) await takeInObjects(sandbox, { commonGitDir, folder: objects }, () => remove(objects))
        else await remove(gitDir)
      })
    }
  })

/**
 * A git that is killed can leave the file by which it locked a reference, and then no other can change that one. None
 * holds such a lock for as long as a minute.
 */
export async function removeStaleLocks(repository: GitSandbox, references: readonly string[]): Promise<void> {
  for (const lock of references.map(file => `${file}.lock`))
    if (await isOlderThanAMinute(lock)) await runSteps(repository, [`rm -f ${quoted(lock)}`])
}

/** False also where there is no such file, nor even its folder: some repositories keep all references in tables. */
async function isOlderThanAMinute(path: string): Promise<boolean> {
  const status = await stat(path).catch(() => undefined)
  return status !== undefined && Date.now() - status.mtimeMs > 60_000
}

/** Git gives a new worktree a head that leads nowhere, and a moment later the true one. */
async function isUnfinished(gitDir: string): Promise<boolean> {
  const head = await readSmallFile(join(gitDir, 'HEAD'))
  return /^0+\n?$/.test(head ?? '') && (await isOlderThanAMinute(gitDir))
}
