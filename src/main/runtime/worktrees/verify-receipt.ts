import { realpath } from 'node:fs/promises'
import { isAbsolute, resolve } from 'node:path'
import { isObjectId, resolveRepository } from './git/repository.ts'
import { gitIn, gitValue } from './git/run-git.ts'
import { childPlace, integrationPlaces, isBelow, MANAGED_BRANCH_PREFIX } from './layout.ts'
import type { WorktreeReceipt } from './receipts.ts'

/**
 * Fails unless a worktree is still exactly what its receipt says. Tasks work in these folders, and anyone can edit a
 * receipt: without this, a commit or a removal could hit the person's own checkout.
 */
export async function verifyReceipt(root: string, receipt: WorktreeReceipt): Promise<void> {
  assertReceiptShape(receipt)
  assertManagedPlace(root, receipt)
  const { path, branch } = receipt
  if ((await realpath(path)) !== path)
    throw new Error('The managed worktree path was replaced or redirected.')
  const found = await resolveRepository(path)
  if (found.repositoryRoot !== path || found.commonGitDir !== receipt.commonGitDir)
    throw new Error('The managed worktree no longer belongs to its recorded repository.')
  if ((await gitValue(gitIn(path), ['symbolic-ref', '--quiet', 'HEAD'])) !== `refs/heads/${branch}`)
    throw new Error('The managed worktree branch changed unexpectedly.')
  if (!(await isRegistered(receipt)))
    throw new Error('Git no longer records this app-owned worktree and branch.')
}

function assertReceiptShape(receipt: WorktreeReceipt): void {
  if (!receipt.taskId || (receipt.kind === 'child' && !receipt.childId))
    throw new Error('The worktree receipt is incomplete.')
  if (![receipt.repositoryRoot, receipt.commonGitDir, receipt.path].every(isAbsolute))
    throw new Error('Managed worktree receipts require absolute paths.')
  if (!isObjectId(receipt.baseCommit)) throw new Error('The worktree receipt has an invalid base commit.')
  if (!receipt.branch.startsWith(MANAGED_BRANCH_PREFIX))
    throw new Error('The worktree branch is not app-owned.')
}

function assertManagedPlace(root: string, receipt: WorktreeReceipt): void {
  if (!isBelow(root, resolve(receipt.path)))
    throw new Error('The worktree path is outside the app-owned root.')
  const places =
    receipt.kind === 'child'
      ? [childPlace(root, receipt.taskId, receipt.childId)]
      : integrationPlaces(root, receipt.taskId, receipt.commonGitDir)
  if (!places.some(({ path, branch }) => path === receipt.path && branch === receipt.branch))
    throw new Error('The worktree receipt is not in the manager-owned namespace.')
}

async function isRegistered({ repositoryRoot, path, branch }: WorktreeReceipt): Promise<boolean> {
  const { stdout } = await gitIn(repositoryRoot)(['worktree', 'list', '--porcelain'])
  return stdout
    .split('\n\n')
    .map(block => block.split('\n'))
    .some(lines => lines.includes(`worktree ${path}`) && lines.includes(`branch refs/heads/${branch}`))
}
