import { realpath } from 'node:fs/promises'
import { dirname, isAbsolute, join, resolve } from 'node:path'
import {
  assertHead,
  followPointer,
  gitDirOf,
  isObjectId,
  readSmallFile,
  resolveRepository,
  type Worktree,
} from './git/repository.ts'
import { childPlace, integrationPlaces, isBelow, MANAGED_BRANCH_PREFIX } from './layout.ts'
import type { WorktreeReceipt } from './receipts.ts'

/**
 * Finds a worktree, and fails unless it is still exactly what its receipt says. Tasks work in these folders, and anyone
 * can edit a receipt: without this, a commit or a removal could hit the person's own checkout.
 */
export async function verifyReceipt(root: string, receipt: WorktreeReceipt): Promise<Worktree> {
  assertReceiptShape(receipt)
  assertManagedPlace(root, receipt)
  const { path, branch, commonGitDir } = receipt
  if ((await realpath(path)) !== path)
    throw new Error('The managed worktree path was replaced or redirected.')
  const found = await resolveRepository(path)
  if (found.repositoryRoot !== path || found.commonGitDir !== commonGitDir)
    throw new Error('The managed worktree no longer belongs to its recorded repository.')
  const gitDir = await gitDirOf(path)
  const isRegistered =
    gitDir &&
    dirname(gitDir) === join(commonGitDir, 'worktrees') &&
    (await followPointer(join(gitDir, 'gitdir'))) === join(path, '.git')
  if (!isRegistered) throw new Error('Git no longer records this app-owned worktree.')
  const head = await readSmallFile(join(gitDir, 'HEAD'))
  if (head !== HEAD_IN_REFTABLE) assertHead(head?.replace(/^ref: |\n$/g, ''), branch)
  return { path, branch, gitDir, commonGitDir }
}

/** What git writes into the file of a repository that keeps its references in a table. Then only git can tell. */
const HEAD_IN_REFTABLE = 'ref: refs/heads/.invalid\n'

function assertReceiptShape(receipt: WorktreeReceipt): void {
  if (!receipt.taskId || (receipt.kind === 'child' && !receipt.childId))
    throw new Error('The worktree receipt is incomplete.')
  if (![receipt.repositoryRoot, receipt.commonGitDir, receipt.path].every(isAbsolute))
    throw new Error('Managed worktree receipts require absolute paths.')
  if (!isObjectId(receipt.baseCommit)) throw new Error('The worktree receipt has an invalid base commit.')
  if (!receipt.branch.startsWith(MANAGED_BRANCH_PREFIX))
    throw new Error('The worktree branch is not app-owned.')
}

/** Fails unless the receipt's path is where we would put such a worktree. */
export function assertManagedPlace(root: string, receipt: WorktreeReceipt): void {
  if (!isBelow(root, resolve(receipt.path)))
    throw new Error('The worktree path is outside the app-owned root.')
  const places =
    receipt.kind === 'child'
      ? [childPlace(root, receipt.taskId, receipt.childId)]
      : integrationPlaces(root, receipt.taskId, receipt.commonGitDir)
  if (!places.some(({ path, branch }) => path === receipt.path && branch === receipt.branch))
    throw new Error('The worktree receipt is not in the manager-owned namespace.')
}
