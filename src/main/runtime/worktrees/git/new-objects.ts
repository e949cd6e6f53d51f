import { join } from 'node:path'
import { type GitSandbox, quoted } from './run-git.ts'

interface ObjectsApart {
  commonGitDir: string
  folder: string
}

/**
 * Gives a repository the objects that lie in a folder apart. Git reads each of them anew, so none takes another's place.
 * The person's housekeeping deletes what no branch leads to, but not before `moveBranch` has ended.
 */
export async function takeInObjects(
  { shell }: GitSandbox,
  { commonGitDir, folder }: ObjectsApart,
  moveBranch: () => Promise<void>,
): Promise<void> {
  const repository = quoted(commonGitDir)
  const apart = `GIT_OBJECT_DIRECTORY=${quoted(folder)}`
  const { exitCode, stdout, stderr } = await shell.run(`(
    export GIT_DIR=${repository} GIT_WORK_TREE=${repository}
    ${apart} git cat-file --batch-all-objects --batch-check='%(objectname)' |
    ${apart} git pack-objects -q --window=0 --stdout |
    git index-pack --stdin --keep)`)
  if (exitCode !== 0) throw new Error(`The repository could not take the new objects. ${stderr.trim()}`)
  const [, pack] = /^keep\t(\w+)/.exec(stdout) ?? []
  try {
    await moveBranch()
  } finally {
    if (pack) await shell.run(`rm -f ${quoted(join(commonGitDir, `objects/pack/pack-${pack}.keep`))}`)
  }
}
