import { existsSync } from 'node:fs'
import { dirname } from 'node:path'
import { isFolder } from '../../../node/is-folder.ts'
import { errMessage } from '../../../shared/err-message.ts'
import { getThread, listConversations, threadForConversation, workingFolders } from '../../db/index.ts'
import type { ExecutionSources } from '../threads/execution-state.ts'
import { log } from '../threads/logging.ts'
import { conflict } from '../threads/refusals.ts'
import { assertNoCheckoutInside, type Repository } from '../worktrees/git/repository.ts'
import { isBelow } from '../worktrees/layout.ts'
import type { WorktreeReceipt } from '../worktrees/receipts.ts'
import { WorktreeManager } from '../worktrees/worktree-manager.ts'

const MAX_ISOLATED_TASKS = 3

/** Ties managed worktrees to the tasks that work in them. All of it is read from disk, so a relaunch changes nothing. */
export class IsolatedTasks {
  readonly worktrees: WorktreeManager
  readonly #sources: ExecutionSources
  readonly #reserved = new Set<string>()

  constructor(sources: ExecutionSources, managedRoot: string) {
    this.#sources = sources
    this.worktrees = new WorktreeManager(managedRoot)
  }

  /**
   * Counts a task that is still to be made against the limit, until the returned function is called. Making it takes
   * long enough for other tasks to ask too.
   */
  reserve(childId: string): () => void {
    if (this.#activeIsolatedTaskCount() >= MAX_ISOLATED_TASKS) {
      throw new Error(
        'A manager can have at most three active isolated tasks. Integrate one before starting another. If none can be, the person has to archive one.',
      )
    }
    this.#reserved.add(childId)
    return () => void this.#reserved.delete(childId)
  }

  /** Makes the worktree for a new task, and before the owner's first one in a repository their integration worktree. */
  async fork(
    repository: Repository,
    { ownerThreadId, childId, baseRef }: { ownerThreadId: string; childId: string; baseRef?: string },
  ): Promise<WorktreeReceipt> {
    await assertNoCheckoutInside(repository)
    const existing = await this.worktrees.findIntegration(ownerThreadId, repository.commonGitDir)
    if (existing && baseRef) {
      throw new Error(
        'base_ref can only be set for the first isolated task in this manager repository. Start a new manager task to use a different base.',
      )
    }
    const integration =
      existing ?? (await this.worktrees.createIntegration(repository, ownerThreadId, baseRef))
    return this.worktrees.createChild(integration, childId)
  }

  /** The worktree that a task may leave changes in: its own, or the integration worktree that it works in. */
  async worktreeForTask(conversationId: string): Promise<WorktreeReceipt> {
    const folder = this.#managedFolderOf(conversationId)
    const integration =
      folder !== undefined &&
      (await this.worktrees.receipts()).find(
        ({ kind, path }) => kind === 'integration' && (folder === path || isBelow(path, folder)),
      )
    return integration || this.managedChildForTask(conversationId)
  }

  async managedChildForTask(conversationId: string): Promise<WorktreeReceipt> {
    const child = await this.#findManagedChildForTask(conversationId)
    if (!child) throw new Error('The managed worktree receipt for that task is unavailable.')
    return child
  }

  async integrationForChild({ taskId, commonGitDir }: WorktreeReceipt): Promise<WorktreeReceipt> {
    const integration = await this.worktrees.findIntegration(taskId, commonGitDir)
    if (!integration) throw new Error('The integration worktree receipt is unavailable.')
    return integration
  }

  /** Only a managed folder is looked for: any other is the person's to move or remove. */
  async assertWorkspacePresent(cwd: string): Promise<void> {
    if (!this.worktrees.manages(cwd) || (await isFolder(cwd))) return
    throw conflict(
      'This isolated task was integrated and its worktree removed. Start a new isolated task to continue the work.',
    )
  }

  /** Removes the worktree of a task that is about to be deleted, and returns the number removed: 0 or 1. */
  async discardWorktree(conversationId: string): Promise<number> {
    const child = await this.#findManagedChildForTask(conversationId)
    if (!child) return 0
    const { db, threads } = this.#sources
    // Messages that wait behind a failed turn go with the task.
    if (threads.isBusy(threadForConversation(db, conversationId)?.id ?? ''))
      throw conflict('That task is running. Stop it first, then delete it.')
    try {
      await this.worktrees.discard(child)
      return 1
    } catch (error) {
      log.warn('worktree.cleanup_on_delete_failed', { conversationId, message: errMessage(error) })
      return 0
    }
  }

  /**
   * Removes the integration worktrees whose owner is deleted and where nobody works any more, nor in a child of theirs.
   * One with changes stays. Returns the number removed.
   */
  async removeAbandonedIntegrations(): Promise<number> {
    const { db } = this.#sources
    const folders = workingFolders(db)
    // An owner's worktrees all lie in one folder.
    const isUsed = ({ path }: WorktreeReceipt) =>
      folders.some(folder => isBelow(dirname(path), folder) && existsSync(folder))
    let removed = 0
    for (const receipt of await this.worktrees.receipts()) {
      if (receipt.kind !== 'integration' || getThread(db, receipt.taskId) || isUsed(receipt)) continue
      try {
        await this.worktrees.cleanup(receipt)
        removed++
      } catch (error) {
        log.info('worktree.integration_kept', { path: receipt.path, message: errMessage(error) })
      }
    }
    return removed
  }

  /** Of all tasks together, whichever created them. Integrated ones are archived and so do not count. */
  #activeIsolatedTaskCount(): number {
    const isIsolated = (id: string) => {
      const folder = this.#managedFolderOf(id)
      return folder !== undefined && this.worktrees.isChildWorktree(folder)
    }
    const ids = listConversations(this.#sources.db, { limit: 500 }).map(({ id }) => id)
    return new Set([...this.#reserved, ...ids.filter(isIsolated)]).size
  }

  async #findManagedChildForTask(conversationId: string): Promise<WorktreeReceipt | undefined> {
    const folder = this.#managedFolderOf(conversationId)
    if (!folder || !(await isFolder(folder))) return undefined
    // Receipts that cannot be read must not keep a task from being deleted.
    const receipts = await this.worktrees.receipts().catch(() => [])
    return receipts.find(receipt => receipt.kind === 'child' && receipt.childId === conversationId)
  }

  /** A task's working folder, if that is a managed one. */
  #managedFolderOf(conversationId: string): string | undefined {
    const cwd = threadForConversation(this.#sources.db, conversationId)?.cwd
    return cwd && this.worktrees.manages(cwd) ? cwd : undefined
  }
}
