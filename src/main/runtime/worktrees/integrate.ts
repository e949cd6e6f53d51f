import { lstatSync } from 'node:fs'
import { join } from 'node:path'
import { errMessage } from '../../../shared/err-message.ts'
import { fallbackIdentity } from './commit.ts'
import { headOf } from './git/repository.ts'
import { type Git, gitLines } from './git/run-git.ts'
import { type GitStatusEntry, statusOf } from './git/working-state.ts'
import { listCommits } from './inspect.ts'
import type { CherryPick } from './receipts.ts'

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

interface Integration {
  /** What git has begun there and not finished. */
  unfinished: readonly string[]
  /** Is called before the pick changes any file. */
  onPick(pick: CherryPick): Promise<void>
}

const ANY_ENDING = { accept: [0, 1, 128] }

/** Git is stopped after half of that, and the rest is for taking the pick back. */
const LONGEST_PICK_MS = 60_000

/** Cherry-picks those commits of a child whose changes the integration branch lacks. */
export async function integrateChild(
  git: Git,
  child: Child,
  { unfinished, onPick }: Integration,
): Promise<IntegrationResult> {
  await assertReady(git, child.git, unfinished)
  const before = await headOf(git)
  const sourceCommits = await pendingCommits(child, before)
  if (sourceCommits.length === 0) return { kind: 'noop', head: before }

  const settings = await fallbackIdentity(git)
  const pick = { onto: before, sourceCommits, begunAt: Date.now() }
  await onPick(pick)
  try {
    await git(['cherry-pick', '--no-edit', '--', ...sourceCommits], { settings })
  } catch (error) {
    // From one commit to the next git tries to lock the repository's references, which it may only read here.
    const failure = errMessage(error).replaceAll(/^error: Unable to create .*packed-refs\.lock.*\n/gm, '')
    return undoPick(git, pick, failure)
  }
  const head = await headOf(git)
  const range = `${before}..${head}`
  const integrationCommits = await gitLines(git, ['rev-list', '--reverse', '--topo-order', range, '--'])
  return { kind: 'integrated', sourceCommits, integrationCommits, head }
}

async function assertReady(integration: Git, child: Git, unfinished: readonly string[]): Promise<void> {
  if ((await statusOf(integration)).length > 0)
    throw new Error('The integration worktree has changes; integration was refused.')
  if ((await statusOf(child)).length > 0)
    throw new Error('The child worktree has uncommitted changes; commit them before integration.')
  if (unfinished.length > 0)
    throw new Error(
      `The integration worktree already has an in-progress Git operation (${unfinished.join(', ')}).`,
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

async function undoPick(git: Git, pick: CherryPick, failure: string): Promise<IntegrationResult> {
  const unmerged = await git(['diff', '--name-only', '--diff-filter=U', '-z', '--'], ANY_ENDING)
  const conflictedFiles = unmerged.stdout.split('\0').filter(Boolean)
  const isHalfWritten = conflictedFiles.length === 0 && (await leftFilesBehind(git, pick))
  // Git names the files that it could not write, but not the reason.
  const cause = isHalfWritten
    ? `${failure}\nThe files could not all be written; the disk may be full.`
    : failure
  const conflict = (aborted: boolean, outcome: string): IntegrationResult => ({
    kind: 'conflict',
    sourceCommits: pick.sourceCommits,
    conflictedFiles,
    aborted,
    message: `${cause} ${outcome}`,
  })
  try {
    // A change that was not part of the pick is the work of a task in this worktree, and stays.
    await (isHalfWritten ? discardFiles(git, pick) : git(['reset', '--merge', '--quiet', pick.onto]))
  } catch (error) {
    return conflict(false, `The manager-owned cherry-pick could not be aborted: ${errMessage(error)}`)
  }
  return conflict(true, 'The integration branch was restored; the child worktree and commits were retained.')
}

/** Takes back the files of a pick that was stopped, together with Orvo or by itself, before the branch had moved. */
export async function takeBackPick(git: Git, pick: CherryPick, worktree: string): Promise<void> {
  if ((await headOf(git)) !== pick.onto || !(await leftFilesBehind(git, pick))) return
  // Since the pick ended, a task can have gone on with these very files. It ended at the latest when Orvo did.
  const startedAt = performance.timeOrigin
  const endedAt = Math.min(pick.begunAt + LONGEST_PICK_MS, startedAt > pick.begunAt ? startedAt : Infinity)
  const isNewer = ({ path }: GitStatusEntry) =>
    (lstatSync(join(worktree, path), { throwIfNoEntry: false })?.mtimeMs ?? 0) > endedAt
  if ((await statusOf(git)).some(isNewer)) return
  await discardFiles(git, pick)
}

/**
 * A pick that stops while it writes, as on a full disk, leaves files that git's own abort does not take back, and every
 * later integration would be refused for them. A change to any other file is the work of a task in this worktree.
 */
async function leftFilesBehind(git: Git, { sourceCommits }: CherryPick): Promise<boolean> {
  const changed = await statusOf(git)
  const { stdout } = await git([
    'show',
    '--format=',
    '--name-only',
    '--no-renames',
    '-z',
    ...sourceCommits,
    '--',
  ])
  const picked = new Set(stdout.split('\0'))
  return changed.length > 0 && changed.every(({ path }) => picked.has(path))
}

/** The new files go first: that frees the space which the reset needs. */
async function discardFiles(git: Git, { onto }: CherryPick): Promise<void> {
  await git(['clean', '--force', '-d', '--quiet'])
  await git(['reset', '--hard', '--quiet', onto])
}
