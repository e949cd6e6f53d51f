import { statSync } from 'node:fs'
import type { Worktree } from './repository.ts'
import { type Git, gitValue } from './run-git.ts'

export interface GitStatusEntry {
  /** Git's status letter for the index; a blank for no change. */
  index: string
  worktree: string
  path: string
  /** Of a file that was renamed or copied. */
  originalPath?: string
}

/** Empty for a clean tree. */
export async function statusOf(git: Git): Promise<GitStatusEntry[]> {
  const { stdout } = await git(['status', '--porcelain=v1', '-z', '--untracked-files=all'])
  return parseStatus(stdout)
}

function parseStatus(porcelain: string): GitStatusEntry[] {
  const fields = porcelain.split('\0').filter(Boolean).values()
  const entries: GitStatusEntry[] = []
  for (const field of fields) {
    const [index = ' ', worktree = ' '] = field
    const moved = /[RC]/.test(index + worktree) && { originalPath: fields.next().value }
    entries.push({ index, worktree, path: field.slice(3), ...moved })
  }
  return entries
}

/** Where only some folders are checked out, git would refuse new files in the others, and pass over changed ones. */
export async function stageEverything(git: Git, env?: Record<string, string>): Promise<void> {
  const isSparse = await gitValue(git, ['config', '--get', 'core.sparseCheckout'], { accept: [0, 1] })
  // Only there: a git of before 2.34 does not know the option.
  await git(['add', '--all', ...(isSparse === 'true' ? ['--sparse'] : [])], { env })
}

/** What git leaves in its folder while an operation is unfinished. */
const OPERATION_MARKERS = {
  CHERRY_PICK_HEAD: 'cherry-pick',
  MERGE_HEAD: 'merge',
  REVERT_HEAD: 'revert',
  'rebase-merge': 'rebase',
  'rebase-apply': 'rebase',
  sequencer: 'sequencer',
}

/** The names of the operations that git has begun in a worktree and not finished. */
export function unfinishedOperations({ gitDir }: Worktree): string[] {
  const found = Object.entries(OPERATION_MARKERS).filter(([marker]) =>
    statSync(`${gitDir}/${marker}`, { throwIfNoEntry: false }),
  )
  return [...new Set(found.map(([, operation]) => operation))]
}
