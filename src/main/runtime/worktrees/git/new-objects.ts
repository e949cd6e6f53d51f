import { join } from 'node:path'
import { type GitSandbox, quoted } from './run-git.ts'

interface ObjectsApart {
  commonGitDir: string
  folder: string
}

/**
 * Gives a repository the objects that lie in a folder apart. Git reads each of them anew, so none takes another's place.
 * The person's housekeeping deletes what no branch leads to, but no pack that has a .keep file: it stays until
 * `moveBranch` has ended.
 */
export async function takeInObjects(
  { shell, scratch }: GitSandbox,
  { commonGitDir, folder }: ObjectsApart,
  moveBranch: () => Promise<void>,
): Promise<void> {
  const repository = quoted(commonGitDir)
  const pack = quoted(join(commonGitDir, 'objects/pack'))
  const apart = `GIT_OBJECT_DIRECTORY=${quoted(folder)}`
  const names = quoted(join(scratch, 'object-names'))
  // On a full disk git leaves half a pack behind, and the disk stays full. In a folder of its own it is found again, also by
  // the next to come here after a kill.
  const incoming = quoted(join(commonGitDir, 'objects/orvo-incoming'))
  const clear = `for keep in ${incoming}/pack/*.keep; do rm -f ${pack}/"\${keep##*/}"; done; rm -rf ${incoming}`
  try {
    const { exitCode, stderr } = await shell.run(`(
      export GIT_DIR=${repository} GIT_WORK_TREE=${repository}
      ${clear}
      mkdir -p ${pack} ${incoming} &&
      ${apart} git cat-file --batch-all-objects --batch-check='%(objectname)' > ${names} &&
      ${apart} git pack-objects -q --window=0 --stdout < ${names} |
      GIT_OBJECT_DIRECTORY=${incoming} git index-pack --stdin --keep &&
      cp ${incoming}/pack/*.keep ${pack} &&
      mv -f ${incoming}/pack/*.pack ${pack} &&
      mv -f ${incoming}/pack/*.idx ${pack})`)
    if (exitCode !== 0) throw new Error(`The repository could not take the new objects. ${stderr.trim()}`)
    await moveBranch()
  } finally {
    await shell.run(`(${clear})`)
  }
}
