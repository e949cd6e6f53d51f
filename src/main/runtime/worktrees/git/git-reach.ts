/**
 * What git may write depends on whose files it looks at. The files of a worktree are a task's, and can make git run a
 * program: by a repository among them with settings of its own. Could that program write to the person's repository, it
 * would leave a hook there, and the person's own git would run it outside the sandbox, or delete its whole history.
 *
 * So a git that works in a worktree only reads the repository. The head, the index and the objects that it writes lie in
 * a folder apart. Another git, which looks at no file of a task, then gives the repository the objects first and moves
 * the branch last: wherever the two are stopped, no branch leads to a commit that is not there.
 */
import { join } from 'node:path'
import { fillFolderApart, putIndexBack } from './folder-apart.ts'
import { mendRepository, removeStaleLocks } from './mend-repository.ts'
import { takeInLargeFiles } from './new-large-files.ts'
import { takeInObjects } from './new-objects.ts'
import { headOf, headOn, verifyBranch, type Worktree } from './repository.ts'
import { type Git, type GitSandbox, objectsApart, withGit } from './run-git.ts'

type GitWork<T> = (git: Git, sandbox: GitSandbox) => Promise<T>

/** Looks at a worktree. Nothing but the scratch folder can be written. */
export async function readWorktree<T>(worktree: Worktree, work: GitWork<T>): Promise<T> {
  const { path, branch, commonGitDir } = worktree
  await mendRepository(commonGitDir)
  const reach = {
    gitFolder: commonGitDir,
    writableRoots: [path],
    readableRoots: [commonGitDir],
    readOnly: true,
  } as const
  return withGit(reach, async sandbox => {
    const git = gitOf(sandbox, worktree)
    await verifyBranch(git, branch)
    return work(git, sandbox)
  })
}

/** Git is told where everything lies. The worktree tells it too, but in a file that the task can change. */
export const gitOf = ({ gitIn }: GitSandbox, { path, gitDir }: Pick<Worktree, 'path' | 'gitDir'>): Git =>
  gitIn(path, { GIT_DIR: gitDir, GIT_WORK_TREE: path })

export interface RepositoryReach {
  commonGitDir: string
  /** That of the checkout whose head counts. */
  gitDir?: string
  /** Where worktrees are added and removed, if any are. */
  worktrees?: string
}

/** Does some work in a repository itself, which looks at no file of a task. */
export async function inRepository<T>(
  { commonGitDir, gitDir = commonGitDir, worktrees }: RepositoryReach,
  work: GitWork<T>,
): Promise<T> {
  await mendRepository(commonGitDir)
  return withGit({ writableRoots: [commonGitDir, ...(worktrees ? [worktrees] : [])] }, sandbox =>
    work(gitOf(sandbox, { path: commonGitDir, gitDir }), sandbox),
  )
}

interface WorktreeChange {
  worktree: Worktree
  /** Other worktrees whose files may be read. */
  others?: readonly Worktree[]
}

/** Does some work that changes a worktree, from within `inRepository`. If the work fails, branch and index stay. */
export async function changeWorktree<T>(
  repository: GitSandbox,
  { worktree, others = [] }: WorktreeChange,
  work: GitWork<T>,
): Promise<T> {
  const { path, gitDir, commonGitDir } = worktree
  const git = gitOf(repository, { path: commonGitDir, gitDir })
  const { apart } = repository
  const [objects, lfsStorage] = [join(apart, 'objects'), join(apart, 'lfs')]
  const reach = {
    gitFolder: commonGitDir,
    writableRoots: [path, apart],
    readableRoots: [commonGitDir, ...others.map(other => other.path)],
    lfsStorage,
  } as const
  const { result, before, head } = await withGit(reach, async sandbox => {
    // The repository's sandbox runs already, so this takes no time: the other one is still starting.
    const before = await headOn(git, worktree.branch)
    await fillFolderApart(repository, { ...worktree, head: before })
    const variables = { GIT_DIR: apart, GIT_WORK_TREE: path, ...objectsApart(objects, commonGitDir) }
    const gitApart = sandbox.gitIn(path, variables)
    return { result: await work(gitApart, sandbox), before, head: await headOf(gitApart) }
  })
  if (head === before) await putIndexBack(repository, worktree)
  else
    await takeInObjects(repository, { commonGitDir, folder: objects }, async () => {
      // A program that git ran in the worktree can have deleted some.
      await git(['rev-list', '--objects', '--quiet', head, '--not', before])
      await takeInLargeFiles(repository, { commonGitDir, folder: lfsStorage })
      await putIndexBack(repository, worktree)
      await moveBranch(repository, worktree, { from: before, to: head })
    })
  return result
}

async function moveBranch(
  repository: GitSandbox,
  { branch, gitDir, commonGitDir }: Worktree,
  { from, to }: { from: string; to: string },
): Promise<void> {
  await removeStaleLocks(repository, [join(commonGitDir, 'refs/heads', branch), join(gitDir, 'HEAD')])
  // From the worktree's own folder, so that the log of its head tells it too.
  const git = gitOf(repository, { path: commonGitDir, gitDir })
  await git(['update-ref', '-m', 'commit', `refs/heads/${branch}`, to, from])
}
