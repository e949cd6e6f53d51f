import { errMessage } from '../../../shared/err-message.ts'
import { fallbackIdentity } from './commit.ts'
import { headOf } from './git/repository.ts'
import { conciseGitFailure, type Git, gitLines } from './git/run-git.ts'
import { statusOf, unfinishedOperations } from './git/working-state.ts'
import { listCommits } from './inspect.ts'

/** A conflict is an answer, not a failure: the child keeps its work, and the integration branch is as it was. */
export type IntegrationResult =
  | { kind: 'noop'; head: string }
  | { kind: 'integrated'; sourceCommits: string[]; integrationCommits: string[]; head: string }
  | {
      kind: 'conflict'
      sourceCommits: string[]
      conflictedFiles: string[]
      aborted: boolean
      message: string
    }

interface Child {
  git: Git
  baseCommit: string
}

const ANY_ENDING = { accept: [0, 1, 128] }

/** Cherry-picks those commits of a child whose changes the integration branch lacks. */
export async function integrateChild(git: Git, child: Child): Promise<IntegrationResult> {
  await assertReady(git, child.git)
  const before = await headOf(git)
  const sourceCommits = await pendingCommits(child, before)
  if (sourceCommits.length === 0) return { kind: 'noop', head: before }

  const settings = await fallbackIdentity(git)
  try {
    // The strategy is named because the repository's settings could name a program as one, and no override beats that.
    await git(['cherry-pick', '--no-edit', '--strategy=ort', '--', ...sourceCommits], { settings })
  } catch (error) {
    return undoPick(git, sourceCommits, errMessage(error))
  }
  const head = await headOf(git)
  const range = `${before}..${head}`
  const integrationCommits = await gitLines(git, ['rev-list', '--reverse', '--topo-order', range, '--'])
  return { kind: 'integrated', sourceCommits, integrationCommits, head }
}

async function assertReady(integration: Git, child: Git): Promise<void> {
  if ((await statusOf(integration)).length > 0)
    throw new Error('The integration worktree has changes; integration was refused.')
  if ((await statusOf(child)).length > 0)
    throw new Error('The child worktree has uncommitted changes; commit them before integration.')
  const operations = await unfinishedOperations(integration)
  if (operations.length > 0)
    throw new Error(
      `The integration worktree already has an in-progress Git operation (${operations.join(', ')}).`,
    )
}

/** The oldest first. */
async function pendingCommits({ git, baseCommit }: Child, integrationHead: string): Promise<string[]> {
  const head = await headOf(git)
  const commits = await listCommits(git, baseCommit, head)
  const merges = await gitLines(git, ['rev-list', '--merges', `${integrationHead}..${head}`, '--'])
  if (merges.length > 0) {
    throw new Error(
      'The child branch contains merge commits, which cannot be integrated automatically. The child worktree and commits were retained — integrate that branch manually.',
    )
  }
  const compared = new Set(await gitLines(git, ['cherry', integrationHead, head]))
  return commits.map(({ hash }) => hash).filter(hash => compared.has(`+ ${hash}`))
}

/** Nothing was in progress before the pick, so a pick that is in progress now is ours to abort. */
async function undoPick(git: Git, sourceCommits: string[], failure: string): Promise<IntegrationResult> {
  const operations = await unfinishedOperations(git)
  const unmerged = await git(['diff', '--name-only', '--diff-filter=U', '-z', '--'], ANY_ENDING)
  const conflict = (aborted: boolean, outcome: string): IntegrationResult => ({
    kind: 'conflict',
    sourceCommits,
    conflictedFiles: unmerged.stdout.split('\0').filter(Boolean),
    aborted,
    message: `${failure} ${outcome}`,
  })
  if (!operations.includes('cherry-pick') && !operations.includes('sequencer'))
    return conflict(
      false,
      'No pre-existing Git operation was changed; the child worktree and commits were retained.',
    )
  const abort = await git(['cherry-pick', '--abort'], ANY_ENDING)
  return abort.exitCode === 0
    ? conflict(true, 'The integration branch was restored; the child worktree and commits were retained.')
    : conflict(false, `The manager-owned cherry-pick could not be aborted: ${conciseGitFailure(abort)}`)
}
