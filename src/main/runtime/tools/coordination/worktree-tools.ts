/*
 * Three tool handlers let one task inspect the worktree of another, commit what is in it and bring
 * its commits into an integration worktree. Each resolves its target from the call first; the two
 * that change Git state also demand an idle target, while a review does not. Integration comes
 * last: it refuses a worktree with uncommitted changes, and its outcome then decides whether the
 * child is cleaned up and archived or stays with a note on how to go on.
 */
import { errMessage } from '../../../../shared/err-message.ts'
import { getConversation } from '../../../db/index.ts'
import { assertTaskIdle } from '../../threads/execution-state.ts'
import type { IntegrationResult } from '../../worktrees/integrate.ts'
import type { WorktreeReceipt } from '../../worktrees/receipts.ts'
import { requiredString } from '../tool-arguments.ts'
import { dynamicToolResult, ellipsize, type ToolCall, type ToolHandlers } from '../tool-call.ts'
import { type Coordination, targetOf } from './coordination.ts'

const MAX_DIFF_LENGTH = 16_000
const MAX_STATUS_ENTRIES = 100

/**
 * The flag looks at the length before the cut, so a diff of exactly 16,000 characters is whole and
 * one of 16,001 is marked truncated.
 */
const boundedDiff = (diff: string) => ({
  text: ellipsize(diff, MAX_DIFF_LENGTH),
  truncated: diff.length > MAX_DIFF_LENGTH,
})

/** Lets a task review, commit and integrate the work of an isolated task. */
export function worktreeTools(coordination: Coordination): ToolHandlers {
  const { conversations, isolatedTasks } = coordination
  const { worktrees } = isolatedTasks
  return {
    async review_task_changes(call) {
      const id = targetOf(coordination, call)
      const { clean, branch, head, commits, status, committedDiff, reviewedDiff } = await worktrees.inspect(
        await isolatedTasks.worktreeForTask(id),
      )
      // Each diff has its own limit, so a huge committed diff cannot crowd out the uncommitted
      // one.
      const [committed, uncommitted] = [boundedDiff(committedDiff), boundedDiff(reviewedDiff)]
      return dynamicToolResult(true, {
        task_id: id,
        clean,
        branch,
        head,
        status_truncated: status.length > MAX_STATUS_ENTRIES,
        committed_diff_truncated: committed.truncated,
        working_tree_diff_truncated: uncommitted.truncated,
        commits,
        status: status.slice(0, MAX_STATUS_ENTRIES),
        committed_diff: committed.text,
        working_tree_diff: uncommitted.text,
      })
    },

    async commit_task_changes(call) {
      const id = idleTarget(call)
      const worktree = await isolatedTasks.worktreeForTask(id)
      const result = await worktrees.commit(worktree, requiredString(call.args, 'message', 20_000))
      return dynamicToolResult(true, { action: 'committed', task_id: id, result })
    },

    async integrate_task(call) {
      const id = idleTarget(call)
      const child = await isolatedTasks.managedChildForTask(id)
      const integration = await isolatedTasks.integrationForChild(child)
      const status = await worktrees.status(child)
      // Integration deals in commits, and a success ends with the removal of this worktree, so
      // work that was never committed has to stop the call here.
      if (status.length > 0) {
        const reason =
          'The child worktree has uncommitted changes. Commit them first with commit_task_changes.'
        return dynamicToolResult(false, { action: 'refused', task_id: id, reason, status })
      }
      const result = await worktrees.integrate(integration, child)
      // Only a conflict is reported as a failure. A `noop` succeeds too, and `task_archived:
      // false` with its note tells the model that the child is still there.
      return dynamicToolResult(result.kind !== 'conflict', {
        action: result.kind,
        task_id: id,
        integration: { path: integration.path, branch: integration.branch },
        ...(await retire(id, child, result)),
        result,
      })
    },
  }

  function idleTarget(call: ToolCall): string {
    const id = targetOf(coordination, call)
    assertTaskIdle(coordination, id, 'Wait for it to become idle before changing Git state.')
    return id
  }

  /** A child whose work has landed loses its worktree and is archived. */
  async function retire(conversationId: string, child: WorktreeReceipt, { kind }: IntegrationResult) {
    if (kind === 'conflict') {
      const note =
        "Git's hints do not apply. A new isolated task begins with all that is integrated: have it make these changes again."
      return { task_archived: false, note }
    }
    if (kind === 'noop') {
      const note =
        'No unintegrated commits were found. If the child has uncommitted work, commit it first; the task stays active.'
      return { task_archived: false, note }
    }
    // The commits have landed by now, so an error here must not make the whole call look failed;
    // it becomes a note instead. Cleanup goes first, so a worktree that cannot be removed leaves
    // its task unarchived.
    try {
      await worktrees.cleanup(child)
      await conversations.archive({ conversationId, archived: true })
      return { task_archived: true }
    } catch (error) {
      // The awaits above leave time for the task to be deleted. Looking it up again keeps the
      // model from being told to delete a task that is gone.
      if (!getConversation(coordination.db, conversationId))
        return { task_archived: false, note: 'The commits landed. The task was deleted meanwhile.' }
      const note = `The commits landed, but the child worktree could not be removed: ${errMessage(error)}. Delete the task to retry.`
      return { task_archived: false, note }
    }
  }
}
