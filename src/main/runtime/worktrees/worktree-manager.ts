import { existsSync, mkdirSync, realpathSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { dirname, isAbsolute } from 'node:path'
import { serialQueue } from '../../../node/serial-queue.ts'
import { commitEverything, type WorktreeCommitResult } from './commit.ts'
import { guardedGit } from './git/guarded-git.ts'
import { branchTip, headOf, type Repository, resolveCommit } from './git/repository.ts'
import { type Git, gitIn } from './git/run-git.ts'
import { type GitStatusEntry, operationState, statusOf } from './git/working-state.ts'
import { inspectWorktree, type WorktreeInspection } from './inspect.ts'
import { type IntegrationResult, integrateChild } from './integrate.ts'
import { childPlace, integrationPlaces, isBelow, removeEmptyParents } from './layout.ts'
import { deleteReceipt, readReceipts, type WorktreeReceipt, writeReceipt } from './receipts.ts'
import { verifyReceipt } from './verify-receipt.ts'

/**
 * Owns the git worktrees in which several tasks change one repository side by side, away from the person's checkout.
 * A coordinating task has one integration worktree in each repository; each of its isolated children gets a worktree
 * forked from there, whose commits are later picked onto the integration branch.
 *
 * Everything is kept on disk and verified again by every operation. A branch is never deleted.
 */
export class WorktreeManager {
  readonly #configuredRoot: string
  /** Of two picks at once, the one that fails would abort the other. */
  readonly #oneIntegrationAtATime = serialQueue()
  #realRoot: string | undefined

  constructor(root: string) {
    if (!isAbsolute(root)) throw new Error('The managed worktree root must be absolute.')
    this.#configuredRoot = usableRoot(root)
  }

  /** Whether a real path lies among the managed worktrees, be it there still or not. */
  manages(path: string): boolean {
    return isBelow(this.#ensureRoot(), path)
  }

  /** What the receipt files say. The worktrees may be gone or changed: every operation checks that first. */
  receipts(): Promise<WorktreeReceipt[]> {
    return readReceipts(this.#ensureRoot())
  }

  /** An owner's integration worktrees, without those that were removed behind our back or whose receipt is forged. */
  async integrationsOf(taskId: string): Promise<WorktreeReceipt[]> {
    const claimed = (await this.receipts()).filter(
      receipt => receipt.kind === 'integration' && receipt.taskId === taskId,
    )
    const verdicts = await Promise.allSettled(
      claimed.map(receipt => verifyReceipt(this.#ensureRoot(), receipt)),
    )
    return claimed.filter((_, index) => verdicts[index]?.status === 'fulfilled')
  }

  /** An owner's integration worktree in a repository. If it has no sound one, a new one can be made on its branch. */
  async findIntegration(taskId: string, commonGitDir: string): Promise<WorktreeReceipt | undefined> {
    return (await this.integrationsOf(taskId)).find(receipt => receipt.commonGitDir === commonGitDir)
  }

  /** Where the owner's branch exists already, its work is taken up and `baseRef` does not count. */
  async createIntegration(
    repository: Repository,
    taskId: string,
    baseRef = 'HEAD',
  ): Promise<WorktreeReceipt> {
    const git = gitIn(repository.repositoryRoot)
    const [first, other] = integrationPlaces(this.#ensureRoot(), taskId, repository.commonGitDir)
    const place = existsSync(first.path) ? other : first
    const requested = await resolveCommit(git, baseRef)
    const baseCommit = (await branchTip(git, place.branch)) ?? requested
    await git(['worktree', 'prune'])
    return this.#add({ kind: 'integration', ...repository, ...place, baseCommit, taskId })
  }

  async createChild(integration: WorktreeReceipt, childId: string): Promise<WorktreeReceipt> {
    const git = await this.#open(integration, 'integration')
    if ((await statusOf(git)).length > 0)
      throw new Error('The integration worktree must be clean before a child is forked.')
    const place = childPlace(this.#ensureRoot(), integration.taskId, childId)
    return this.#add({ ...integration, kind: 'child', ...place, baseCommit: await headOf(git), childId })
  }

  async inspect(receipt: WorktreeReceipt): Promise<WorktreeInspection> {
    return inspectWorktree(await this.#open(receipt), receipt, this.#ensureRoot())
  }

  async status(receipt: WorktreeReceipt): Promise<GitStatusEntry[]> {
    return statusOf(await this.#open(receipt))
  }

  async commit(receipt: WorktreeReceipt, message: string): Promise<WorktreeCommitResult> {
    return commitEverything(await this.#open(receipt), message)
  }

  async integrate(integration: WorktreeReceipt, child: WorktreeReceipt): Promise<IntegrationResult> {
    const [git, childGit] = await Promise.all([
      this.#open(integration, 'integration'),
      this.#open(child, 'child'),
    ])
    if (child.taskId !== integration.taskId || child.commonGitDir !== integration.commonGitDir)
      throw new Error('Only a child of this integration worktree can be integrated.')
    return this.#oneIntegrationAtATime(() =>
      integrateChild(git, { git: childGit, baseCommit: child.baseCommit }),
    )
  }

  /** Removes a worktree. Its branch and commits stay in the repository. */
  async cleanup(receipt: WorktreeReceipt, { discardChanges = false } = {}): Promise<void> {
    const git = await this.#open(receipt)
    if (!discardChanges && (await statusOf(git)).length > 0)
      throw new Error('A managed worktree with uncommitted changes cannot be cleaned up.')
    if (!discardChanges && (await operationState(git)).length > 0)
      throw new Error('A managed worktree with an in-progress Git operation cannot be cleaned up.')
    await git(['worktree', 'remove', ...(discardChanges ? ['--force'] : []), '--', receipt.path])
    await deleteReceipt(this.#ensureRoot(), receipt)
    await removeEmptyParents(receipt.path, this.#ensureRoot())
  }

  async #add(receipt: WorktreeReceipt): Promise<WorktreeReceipt> {
    const { repositoryRoot, path, branch, baseCommit } = receipt
    const git = gitIn(repositoryRoot)
    const where = (await branchTip(git, branch)) ? [path, branch] : ['-b', branch, path, baseCommit]
    await mkdir(dirname(path), { recursive: true, mode: 0o700 })
    try {
      // The files come in a second step: the settings that apply in a worktree can be read only once it exists.
      await git(['worktree', 'add', '--no-checkout', ...where])
      await this.#checkOut(receipt)
    } catch (error) {
      await removeEmptyParents(path, this.#ensureRoot())
      throw error
    }
    return receipt
  }

  /** A worktree without all of its files or without a receipt is of no use, and would keep its branch from being used. */
  async #checkOut(receipt: WorktreeReceipt): Promise<void> {
    try {
      const git = await this.#open(receipt)
      await git(['reset', '--hard', '--quiet'])
      await writeReceipt(this.#ensureRoot(), receipt)
    } catch (error) {
      // The first failure is the one to report.
      await gitIn(receipt.repositoryRoot)(['worktree', 'remove', '--force', '--', receipt.path]).catch(
        () => {},
      )
      throw error
    }
  }

  async #open(receipt: WorktreeReceipt, kind = receipt.kind): Promise<Git> {
    if (receipt.kind !== kind) throw new Error(`A ${kind} worktree is required.`)
    await verifyReceipt(this.#ensureRoot(), receipt)
    return guardedGit(receipt.path)
  }

  #ensureRoot(): string {
    if (this.#realRoot === undefined) {
      mkdirSync(this.#configuredRoot, { recursive: true, mode: 0o700 })
      this.#realRoot = usableRoot(realpathSync(this.#configuredRoot))
    }
    return this.#realRoot
  }
}

function usableRoot(root: string): string {
  if (dirname(root) === root) throw new Error('The filesystem root cannot hold managed worktrees.')
  return root
}
