/**
 * What git may write depends on whose files it looks at. The files of a worktree are a task's, and can make git run a
 * program: by a repository among them with settings of its own. Could that program write to the person's repository, it
 * would leave a hook there, and the person's own git would run it outside the sandbox, or delete its whole history. So
 * all but a few parts of the repository are closed to writing as long as git works in a worktree. Objects that it makes
 * there go to a folder of the worktree's own, and only afterwards to the others.
 */
import { existsSync, lstatSync, mkdirSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { inFolder } from '../../../../node/path-guard/in-folder.ts'
import { MANAGED_BRANCH_PREFIX } from '../layout.ts'
import { type Git, type GitSandbox, objectsApart, quoted, withGit } from './run-git.ts'

export interface Worktree {
  path: string
  /** Where git keeps its head and index. */
  gitDir: string
  commonGitDir: string
}

export interface WorktreeUse {
  /** Then nothing but the scratch folder can be written. */
  readOnly?: boolean
  /** Other worktrees whose files may be read. */
  others?: readonly Worktree[]
}

/** Does some work in a worktree. */
export async function inWorktree<T>(
  worktree: Worktree,
  { readOnly = false, others = [] }: WorktreeUse,
  work: (git: Git, sandbox: GitSandbox) => Promise<T>,
): Promise<T> {
  const { path, gitDir, commonGitDir } = worktree
  const reach = {
    writableRoots: [path, ...(readOnly ? [] : [gitDir, ...sharedPartsToWrite(commonGitDir)])],
    readableRoots: [commonGitDir, ...others.map(other => other.path)],
    readOnly,
  } as const
  if (readOnly) return withGit(reach, sandbox => work(gitOf(sandbox, worktree), sandbox))

  const newObjects = join(gitDir, NEW_OBJECTS)
  // A full disk or a crash may have kept those of the last time from being moved.
  await moveNewObjects(worktree)
  try {
    return await withGit(reach, async sandbox => {
      // To delete a reference, git wants to lock the table of all in the repository's top folder, which is closed. The only
      // one that it deletes here is what it leaves after a pick, so the shell does that at its end.
      const pick = quoted(join(gitDir, 'CHERRY_PICK_HEAD'))
      await sandbox.shell.run(`pick=${pick}; [ -e "$pick" ] || trap 'rm -f "$pick"' EXIT`)
      await sandbox.shell.run(`mkdir -p ${quoted(newObjects)}`)
      return work(gitOf(sandbox, worktree, objectsApart(newObjects, commonGitDir)), sandbox)
    })
  } finally {
    await moveNewObjects(worktree)
  }
}

/** Git is told where everything lies. The worktree tells it too, but in a file that the task can change. */
export const gitOf = ({ gitIn }: GitSandbox, { path, gitDir }: Worktree, objects = {}): Git =>
  gitIn(path, { GIT_DIR: gitDir, GIT_WORK_TREE: path, ...objects })

const NEW_OBJECTS = 'orvo-objects'

/** Gives the repository what was made in a worktree. Git reads every object anew, so none takes another's place. */
async function moveNewObjects({ gitDir, commonGitDir }: Worktree): Promise<void> {
  const folder = join(gitDir, NEW_OBJECTS)
  if ((await readdir(folder).catch(() => [])).length === 0) return
  const reach = {
    writableRoots: [join(commonGitDir, 'objects'), folder],
    readableRoots: [commonGitDir],
  } as const
  await withGit(reach, async ({ shell, scratch }) => {
    const [from, ids, pack] = [folder, join(scratch, 'ids'), join(scratch, 'pack')].map(quoted)
    const steps = [
      `export GIT_DIR=${quoted(commonGitDir)}`,
      `GIT_OBJECT_DIRECTORY=${from} git cat-file --batch-all-objects --batch-check='%(objectname)' > ${ids}`,
      `GIT_OBJECT_DIRECTORY=${from} git pack-objects -q --stdout < ${ids} > ${pack}`,
      `git unpack-objects -q < ${pack}`,
      `rm -rf ${from}/*`,
    ]
    const { exitCode, stderr } = await shell.run(steps.join(' && '))
    if (exitCode !== 0) throw new Error(`The repository could not take the new objects. ${stderr.trim()}`)
  })
}

export interface RepositoryReach {
  commonGitDir: string
  /** That of the checkout whose head counts. */
  gitDir?: string
  /** Where worktrees are added and removed. */
  worktrees: string
}

/** Does some work in a repository itself, which looks at no file of a task. */
export const inRepository = <T>(
  { commonGitDir, gitDir = commonGitDir, worktrees }: RepositoryReach,
  work: (git: Git) => Promise<T>,
): Promise<T> =>
  withGit({ writableRoots: [commonGitDir, worktrees] }, ({ gitIn }) =>
    work(gitIn(commonGitDir, { GIT_DIR: gitDir, GIT_WORK_TREE: commonGitDir })),
  )

/** The objects of git-lfs, and the managed branches with their logs. */
function sharedPartsToWrite(commonGitDir: string): string[] {
  const branches = `refs/heads/${MANAGED_BRANCH_PREFIX}`
  // Some repositories keep all references in one table.
  const references = existsSync(join(commonGitDir, 'reftable'))
    ? ['reftable']
    : [branches, `logs/${branches}`]
  const isFolder = (part: string) =>
    lstatSync(join(commonGitDir, part), { throwIfNoEntry: false })?.isDirectory()
  return [...['lfs'].filter(isFolder), ...references].map(part =>
    makeFolder(commonGitDir, part.split('/').filter(Boolean)),
  )
}

/** Git removes the folders of branches that it has packed. Where a link leads elsewhere, nothing is made. */
const makeFolder = (top: string, names: readonly string[]): string =>
  names.reduce((folder, name) => {
    inFolder(folder, realPath => {
      if (realPath !== folder) throw new Error(`${folder} leads elsewhere.`)
      mkdirSync(name, { recursive: true })
    })
    return join(folder, name)
  }, top)
