/*
 * Gathers what a worktree holds beyond its recorded base: its commits, their combined diff, and a
 * diff of what is not committed yet. The head is read first and handed to the log and both diffs,
 * so these agree on one commit even if the branch moves meanwhile. Uncommitted files are staged
 * into an index and object folder in the sandbox, written as a tree and compared with that head.
 */
import { join } from 'node:path'
import { copyIndex } from './git/folder-apart.ts'
import { headOf, isObjectId, type Worktree } from './git/repository.ts'
import { type Git, type GitSandbox, gitLines, gitValue, objectsApart, runSteps } from './git/run-git.ts'
import { type GitStatusEntry, stageEverything, statusOf } from './git/working-state.ts'
import type { WorktreeReceipt } from './receipts.ts'

export interface WorktreeCommit {
  hash: string
  authorName: string
  authorEmail: string
  authoredAt: number
  subject: string
}

export interface WorktreeInspection {
  clean: boolean
  head: string
  baseCommit: string
  branch: string
  status: GitStatusEntry[]
  /** What is not committed yet, new files included. */
  reviewedDiff: string
  commits: WorktreeCommit[]
  committedDiff: string
}

/** Changes nothing in the worktree, so it may run while a task still works there. */
export async function inspectWorktree(
  git: Git,
  sandbox: GitSandbox,
  { baseCommit, branch, gitDir, commonGitDir }: WorktreeReceipt & Worktree,
): Promise<WorktreeInspection> {
  const head = await headOf(git)
  const [status, commits, committedDiff, reviewedDiff] = await Promise.all([
    statusOf(git),
    listCommits(git, baseCommit, head),
    diff(git, baseCommit, head),
    diffOfFiles(git, sandbox, { head, gitDir, commonGitDir }),
  ])
  return {
    clean: status.length === 0,
    head,
    baseCommit,
    branch,
    status,
    reviewedDiff,
    commits,
    committedDiff,
  }
}

/** The oldest first. */
export async function listCommits(git: Git, base: string, head: string): Promise<WorktreeCommit[]> {
  // Exit code 1 means "not an ancestor" and gets its own error below; any code above 1 already
  // throws in `git`. A base equal to the head passes and gives an empty list.
  const { exitCode } = await git(['merge-base', '--is-ancestor', base, head], { accept: [0, 1] })
  if (exitCode === 1) throw new Error('The worktree history no longer descends from its recorded base.')
  const format = '--format=%H%x00%an%x00%ae%x00%at%x00%s'
  const lines = await gitLines(git, ['log', '--reverse', '--topo-order', format, `${base}..${head}`, '--'])
  return lines.map(line => {
    const [hash = '', authorName = '', authorEmail = '', seconds, subject = ''] = line.split('\0')
    // Git prints seconds, and this keeps milliseconds: "1700000000" becomes 1700000000000. A
    // missing or unreadable time gives NaN, which `|| 0` turns into 0.
    return { hash, authorName, authorEmail, authoredAt: Number(seconds) * 1000 || 0, subject }
  })
}

async function diff(git: Git, from: string, to: string, env = {}): Promise<string> {
  const plain = ['--no-ext-diff', '--no-color', '--find-renames', '--submodule=short']
  return (await git(['diff', ...plain, from, to, '--'], { env })).stdout
}

/**
 * What the files have that the head has not. For that they become a tree, with an index and objects of its own, so that
 * what is staged stays as it is.
 */
async function diffOfFiles(
  git: Git,
  sandbox: GitSandbox,
  { head, gitDir, commonGitDir }: { head: string; gitDir: string; commonGitDir: string },
): Promise<string> {
  const [objects, index] = [join(sandbox.apart, 'objects'), join(sandbox.apart, 'index')]
  const env = { GIT_INDEX_FILE: index, ...objectsApart(objects, commonGitDir) }
  // Must come before staging, which then starts from the worktree's own entries instead of an
  // empty index.
  await runSteps(sandbox, [copyIndex(join(gitDir, 'index'), index)])
  await stageEverything(git, env)
  const tree = await gitValue(git, ['write-tree'], { env })
  if (!isObjectId(tree)) throw new Error('Git did not produce a valid review tree.')
  // Needs the same `env`, since the new tree and its blobs were written to the folder apart.
  return diff(git, head, tree, env)
}
