import { existsSync, mkdirSync, realpathSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { dirname, isAbsolute, join } from 'node:path'
import { removeTree } from '../../../node/remove-tree.ts'
import { serialQueue } from '../../../node/serial-queue.ts'
import { errMessage } from '../../../shared/err-message.ts'
import { commitEverything, type WorktreeCommitResult } from './commit.ts'
import { changeWorktree, gitOf, inRepository, type RepositoryReach, readWorktree } from './git/git-reach.ts'
import { removeStaleLocks } from './git/mend-repository.ts'
import {
  assertNotCheckedOut,
  assertNothingBorrowed,
  branchTip,
  gitDirOf,
  type Repository,
  resolveCommit,
  verifyBranch,
  type Worktree,
} from './git/repository.ts'
import type { Git, GitSandbox } from './git/run-git.ts'
import { type GitStatusEntry, statusOf, unfinishedOperations } from './git/working-state.ts'
import { inspectWorktree, type WorktreeInspection } from './inspect.ts'
import { type IntegrationResult, integrateChild, takeBackPick } from './integrate.ts'
import {
  childPlace,
  integrationPlaces,
  isBelow,
  isChildPlace,
  ownerFolder,
  removeEmptyParents,
} from './layout.ts'
import {
  deletePickNote,
  deleteReceipt,
  readPickNote,
  readReceipts,
  type WorktreeReceipt,
  writePickNote,
  writeReceipt,
} from './receipts.ts'
import { assertManagedPlace, verifyReceipt } from './verify-receipt.ts'

/**
 * Owns the git worktrees in which several tasks change one repository side by side, away from the person's checkout.
 * A coordinating task has one integration worktree in each repository; each of its isolated children gets a worktree
 * forked from there, whose commits are later picked onto the integration branch.
 *
 * Everything is kept on disk and verified again by every operation. A branch is never deleted.
 */
export class WorktreeManager {
  readonly #configuredRoot: string
  /**
   * For all that changes a worktree. Of two integrations at once, the one that fails would abort the other; a commit
   * would take in half of one, and a removal would take away the child that it works on.
   */
  readonly #oneAtATime = serialQueue()
  #realRoot: string | undefined

  constructor(root: string) {
    if (!isAbsolute(root)) throw new Error('The managed worktree root must be absolute.')
    this.#configuredRoot = usableRoot(root)
  }

  /** Whether a real path lies among the managed worktrees, be it there still or not. */
  manages(path: string): boolean {
    return isBelow(this.#ensureRoot(), path)
  }

  /** Whether a managed path is a child's worktree. */
  isChildWorktree(path: string): boolean {
    return isChildPlace(this.#ensureRoot(), path)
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
    const [first, other] = integrationPlaces(this.#ensureRoot(), taskId, repository.commonGitDir)
    const place = existsSync(first.path) ? other : first
    const owner = { ...repository, taskId }
    const gitDir = await gitDirOf(repository.repositoryRoot)
    return this.#inRepository({ ...owner, gitDir }, async (git, sandbox) => {
      await assertNothingBorrowed(git, repository.commonGitDir)
      const requested = await resolveCommit(git, baseRef)
      const baseCommit = (await branchTip(git, place.branch)) ?? requested
      return this.#add(git, sandbox, { kind: 'integration', ...owner, ...place, baseCommit })
    })
  }

  async createChild(integration: WorktreeReceipt, childId: string): Promise<WorktreeReceipt> {
    const forkedFrom = await this.#verify(integration, 'integration')
    // So that it is clean.
    await this.#inTurn(integration, async () => {})
    const place = childPlace(this.#ensureRoot(), integration.taskId, childId)
    return this.#inRepository(integration, async (git, sandbox) => {
      const baseCommit = await resolveCommit(git, `refs/heads/${integration.branch}`)
      const child = { ...integration, kind: 'child', ...place, baseCommit, childId } as const
      return this.#add(git, sandbox, child, [forkedFrom])
    })
  }

  async inspect(receipt: WorktreeReceipt): Promise<WorktreeInspection> {
    const worktree = await this.#verify(receipt)
    return readWorktree(worktree, (git, sandbox) =>
      inspectWorktree(git, sandbox, { ...receipt, ...worktree }),
    )
  }

  async status(receipt: WorktreeReceipt): Promise<GitStatusEntry[]> {
    return readWorktree(await this.#verify(receipt), statusOf)
  }

  commit(receipt: WorktreeReceipt, message: string): Promise<WorktreeCommitResult> {
    return this.#inTurn(receipt, () =>
      this.#change(receipt, [], (git, _sandbox, worktree) =>
        commitEverything(git, message, unfinishedOperations(worktree)),
      ),
    )
  }

  async integrate(integration: WorktreeReceipt, child: WorktreeReceipt): Promise<IntegrationResult> {
    await this.#verify(integration, 'integration')
    const childTree = await this.#verify(child, 'child')
    if (child.taskId !== integration.taskId || child.commonGitDir !== integration.commonGitDir)
      throw new Error('Only a child of this integration worktree can be integrated.')
    const root = this.#ensureRoot()
    return this.#inTurn(integration, async () => {
      try {
        const result = await this.#change(integration, [childTree], async (git, sandbox, worktree) => {
          const childGit = gitOf(sandbox, childTree)
          await verifyBranch(childGit, child.branch)
          return integrateChild(
            git,
            { git: childGit, baseCommit: child.baseCommit },
            {
              unfinished: unfinishedOperations(worktree),
              onPick: pick => writePickNote(root, integration, pick),
            },
          )
        })
        if (result.kind !== 'conflict' || result.aborted) await deletePickNote(root, integration)
        return result
      } finally {
        // If that fails, the next change begins with it.
        await this.#takeBackStoppedPick(integration).catch(() => {})
      }
    })
  }

  /** Removes a worktree without changes. Its branch and commits stay in the repository. */
  async cleanup(receipt: WorktreeReceipt): Promise<void> {
    await this.#inTurn(receipt, async () => {
      const worktree = await this.#verify(receipt)
      await readWorktree(worktree, async git => {
        if ((await statusOf(git)).length > 0)
          throw new Error('A managed worktree with uncommitted changes cannot be cleaned up.')
        if (unfinishedOperations(worktree).length > 0)
          throw new Error('A managed worktree with an in-progress Git operation cannot be cleaned up.')
      })
      // By force also when it is clean: git would look into the worktree once more, and here it must not.
      await this.#inRepository(receipt, git => git(['worktree', 'remove', '--force', '--', receipt.path]))
    })
    await deleteReceipt(this.#ensureRoot(), receipt)
    await removeEmptyParents(receipt.path, this.#ensureRoot())
  }

  /**
   * Removes the worktree of a task that is deleted, with its changes. It needs no sound repository: the person may have
   * moved or deleted theirs.
   */
  async discard(receipt: WorktreeReceipt): Promise<void> {
    assertManagedPlace(this.#ensureRoot(), receipt)
    await this.#oneAtATime(() => this.#remove(receipt, false))
    // A container that ran there leaves files of another user.
    if (existsSync(receipt.path)) throw new Error(`${receipt.path} could not be removed.`)
    await deleteReceipt(this.#ensureRoot(), receipt)
  }

  async #add(
    git: Git,
    sandbox: GitSandbox,
    receipt: WorktreeReceipt,
    forkedFrom: readonly Worktree[] = [],
  ): Promise<WorktreeReceipt> {
    const { path, branch, baseCommit, commonGitDir } = receipt
    if (existsSync(path)) throw new Error(`There is already something at ${path}.`)
    await removeStaleLocks(sandbox, [join(commonGitDir, 'refs/heads', branch)])
    const isNewBranch = !(await branchTip(git, branch))
    if (!isNewBranch) await assertNotCheckedOut(git, branch, folder => this.manages(folder))
    try {
      await git([
        'worktree',
        'add',
        '--quiet',
        '--no-checkout',
        // A worktree that was deleted by hand, or that could not be finished, still has the branch.
        '--force',
        '--force',
        ...(isNewBranch ? ['-b', branch, path, baseCommit] : [path, branch]),
      ])
      await this.#fillIn(receipt, sandbox, forkedFrom)
      await writeReceipt(this.#ensureRoot(), receipt)
      return receipt
    } catch (error) {
      await this.#remove(receipt, isNewBranch)
      // Git names the files that it could not write, but not the reason.
      const isFull = /unable to write/.test(errMessage(error))
      throw isFull ? new Error(`${errMessage(error)}\nThe disk may be full.`) : error
    }
  }

  /** Checks out a new worktree. A filter of the person may run one of its files, which a task can have written. */
  async #fillIn(
    receipt: WorktreeReceipt,
    repository: GitSandbox,
    forkedFrom: readonly Worktree[],
  ): Promise<void> {
    const worktree = await this.#verify(receipt)
    await changeWorktree(repository, { worktree, others: forkedFrom }, async (git, sandbox) => {
      for (const integration of forkedFrom)
        if ((await statusOf(gitOf(sandbox, integration))).length > 0)
          throw new Error('The integration worktree must be clean before a child is forked.')
      await git(['reset', '--hard', '--quiet'])
    })
  }

  /**
   * Removes whatever there is of a worktree, then has its repository forget it, if that can be. When git was stopped
   * while it made the worktree, the sandbox was too, so this needs one of its own.
   */
  async #remove(receipt: WorktreeReceipt, withBranch: boolean): Promise<void> {
    const { path, branch, baseCommit } = receipt
    await removeTree(path)
    await this.#inRepository(receipt, async git => {
      await git(unregister(path), { accept: [0, 128] })
      if (withBranch) await git(['update-ref', '-d', `refs/heads/${branch}`, baseCommit])
    }).catch(() => {}) // The folder is gone, and why it could not be made is the failure to report.
    await removeEmptyParents(path, this.#ensureRoot())
  }

  /** Changes a worktree that is still what its receipt says. */
  async #change<T>(
    receipt: WorktreeReceipt,
    others: readonly Worktree[],
    work: (git: Git, sandbox: GitSandbox, worktree: Worktree) => Promise<T>,
  ): Promise<T> {
    const worktree = await this.#verify(receipt)
    return inRepository({ commonGitDir: receipt.commonGitDir }, (_git, repository) =>
      changeWorktree(repository, { worktree, others }, (git, sandbox) => work(git, sandbox, worktree)),
    )
  }

  /** Does some work when no other changes a worktree, and this one is as the last finished change left it. */
  #inTurn<T>(receipt: WorktreeReceipt, work: () => Promise<T>): Promise<T> {
    return this.#oneAtATime(async () => {
      await this.#takeBackStoppedPick(receipt)
      return work()
    })
  }

  async #takeBackStoppedPick(receipt: WorktreeReceipt): Promise<void> {
    const pick = await readPickNote(this.#ensureRoot(), receipt)
    if (!pick) return
    await this.#change(receipt, [], git => takeBackPick(git, pick, receipt.path))
    await deletePickNote(this.#ensureRoot(), receipt)
  }

  async #verify(receipt: WorktreeReceipt, kind = receipt.kind): Promise<Worktree> {
    if (receipt.kind !== kind) throw new Error(`A ${kind} worktree is required.`)
    return verifyReceipt(this.#ensureRoot(), receipt)
  }

  async #inRepository<T>(
    { taskId, ...repository }: Omit<RepositoryReach, 'worktrees'> & { taskId: string },
    work: (git: Git, sandbox: GitSandbox) => Promise<T>,
  ): Promise<T> {
    const worktrees = ownerFolder(this.#ensureRoot(), taskId)
    await mkdir(worktrees, { recursive: true, mode: 0o700 })
    return inRepository({ ...repository, worktrees }, work)
  }

  #ensureRoot(): string {
    if (this.#realRoot === undefined) {
      mkdirSync(this.#configuredRoot, { recursive: true, mode: 0o700 })
      this.#realRoot = usableRoot(realpathSync(this.#configuredRoot))
    }
    return this.#realRoot
  }
}

/** Has a repository forget a worktree whose folder is gone. While git makes one it is locked, hence the second force. */
const unregister = (path: string): string[] => ['worktree', 'remove', '--force', '--force', '--', path]

function usableRoot(root: string): string {
  if (dirname(root) === root) throw new Error('The filesystem root cannot hold managed worktrees.')
  return root
}
