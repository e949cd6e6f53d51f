import { BRAND } from '../../../shared/brand.ts'
import { headOf } from './git/repository.ts'
import { type Git, type GitSetting, gitLines, gitValue } from './git/run-git.ts'
import { stageEverything, statusOf } from './git/working-state.ts'

const MAX_MESSAGE_LENGTH = 20_000
/** How git lists a nested repository that was just staged. */
const NEW_GITLINK = ':000000 160000 '

export type WorktreeCommitResult =
  { kind: 'no_changes'; head: string } | { kind: 'committed'; commit: string }

/** Commits every change in a worktree, new files included. */
export async function commitEverything(
  git: Git,
  given: string,
  unfinished: readonly string[],
): Promise<WorktreeCommitResult> {
  const message = given.trim()
  if (message === '' || message.length > MAX_MESSAGE_LENGTH || message.includes('\0'))
    throw new Error(`Commit message must contain between 1 and ${MAX_MESSAGE_LENGTH} characters.`)
  if (unfinished.length > 0) {
    throw new Error(
      `The worktree has an unfinished Git ${unfinished.join(' and ')}. Resolve or abort it before committing.`,
    )
  }
  if ((await statusOf(git)).length === 0) return { kind: 'no_changes', head: await headOf(git) }

  await stageEverything(git)
  const staged = await gitLines(git, ['diff', '--cached', '--raw', 'HEAD', '--'])
  if (staged.some(entry => entry.startsWith(NEW_GITLINK)))
    throw new Error(
      'The worktree contains an embedded Git repository, which would be committed as an empty pointer and lose its contents. Remove or relocate the nested repository first.',
    )
  // A filter can have taken out all that had changed.
  if (staged.length === 0) return { kind: 'no_changes', head: await headOf(git) }
  await git(['commit', '-m', message], { settings: await fallbackIdentity(git) })
  return { kind: 'committed', commit: await headOf(git) }
}

/** Git makes no commit without a committer, and many people have never told it who they are. */
export async function fallbackIdentity(git: Git): Promise<GitSetting[]> {
  if (await gitValue(git, ['config', '--get', 'user.email'], { accept: [0, 1] })) return []
  return [
    ['user.name', BRAND.name],
    ['user.email', 'orvo@localhost.invalid'],
  ]
}
