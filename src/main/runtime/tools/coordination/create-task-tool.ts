import { OWN_PROGRAM, whyClosedToWriting } from '../../../../node/own-program.ts'
import { contains } from '../../../../node/path-guard/path-guard.ts'
import { errMessage } from '../../../../shared/err-message.ts'
import { uuidv7 } from '../../../../shared/identifiers.ts'
import { getConversation } from '../../../db/index.ts'
import { grantedFolder } from '../../delegation/granted-folders.ts'
import { log } from '../../threads/logging.ts'
import { resolveRepository } from '../../worktrees/git/repository.ts'
import type { WorktreeReceipt } from '../../worktrees/receipts.ts'
import { optionalRawString, optionalString, requiredString } from '../tool-arguments.ts'
import { dynamicToolResult, type ToolCall, type ToolHandler } from '../tool-call.ts'
import { assertStillWanted, type Coordination, MAX_MESSAGE_LENGTH, sendAsTask } from './coordination.ts'

interface NewChild {
  id: string
  title: string
  instruction: string
  folder: string | null
}

/**
 * Creates a child task and starts its first turn. When a step fails, or the caller is stopped meanwhile, neither the
 * task nor its worktree is left.
 */
export function createTaskTool(coordination: Coordination): ToolHandler {
  const { db, conversations, sender, isolatedTasks } = coordination
  const { worktrees } = isolatedTasks
  const granted = (call: ToolCall, folder: string) =>
    grantedFolder({ ...coordination, worktrees }, call.threadId, folder)

  return async call => {
    const { args } = call
    const title = requiredString(args, 'title', 200)
    const instruction = requiredString(args, 'instruction', MAX_MESSAGE_LENGTH)
    if (args.web_enabled === true && !getConversation(db, call.conversationId)?.webEnabled) {
      throw new Error('This task has no web access, so it cannot give any to a new task.')
    }
    const requested = optionalString(args, 'workspace_path', 4096)
    const folder = requested === undefined ? null : await granted(call, requested)
    const id = uuidv7()
    const child = { id, title, instruction, folder }
    if (args.isolate_worktree !== true) return start(call, child)
    if (!folder) throw new Error('workspace_path is required for an isolated worktree task.')
    const release = isolatedTasks.reserve(id)
    try {
      return await start(call, child, await forkWorktree(call, id, folder))
    } finally {
      release()
    }
  }

  async function start(
    call: ToolCall,
    { id, title, instruction, folder }: NewChild,
    worktree?: WorktreeReceipt,
  ) {
    const cwd = worktree?.path ?? folder
    try {
      assertStillWanted(coordination, call)
      const task = await conversations.create({
        id,
        projectId: null,
        title,
        cwd,
        tier: getConversation(db, call.conversationId)?.modelAlias ?? undefined,
        // Never the person's default: a child reaches the web only where its parent says so.
        webEnabled: call.args.web_enabled === true,
        profile: 'standard',
        parentConversationId: call.conversationId,
      })
      const receipt = await sendAsTask(coordination, call, { to: id, text: instruction })
      // A stop may have come just before the child's turn began.
      assertStillWanted(coordination, call)
      return dynamicToolResult(true, {
        action: 'created',
        task_id: id,
        title: task.title,
        worktree: worktree
          ? { isolated: true, path: worktree.path, branch: worktree.branch, base_commit: worktree.baseCommit }
          : { isolated: false },
        receipt,
        note: 'Documents that it creates show in that task and in the Library, not in yours: tell the person where.',
      })
    } catch (error) {
      await discard(id, worktree)
      throw error
    }
  }

  async function forkWorktree(call: ToolCall, childId: string, folder: string): Promise<WorktreeReceipt> {
    const repository = await resolveRepository(folder)
    // A worktree holds the whole repository, not just the folder that was named.
    await granted(call, repository.repositoryRoot)
    // A folder can name any other as the place of its git data.
    await granted(call, repository.commonGitDir)
    const closed = OWN_PROGRAM.find(folder => contains(folder, repository.commonGitDir))
    if (closed !== undefined) throw new Error(whyClosedToWriting(closed))
    const baseRef = optionalRawString(call.args, 'base_ref')
    return isolatedTasks.fork(repository, { ownerThreadId: call.threadId, childId, baseRef })
  }

  /** While the caller is there, the integration worktree stays for its next isolated task. */
  async function discard(conversationId: string, worktree: WorktreeReceipt | undefined): Promise<void> {
    const logFailure = (error: unknown) =>
      log.warn('task.discard_failed', { conversationId, message: errMessage(error) })
    if (getConversation(db, conversationId)) {
      await sender.interrupt(conversationId).catch(logFailure)
      await conversations.remove({ conversationId }).catch(logFailure)
    } else if (worktree) {
      await worktrees.discard(worktree).catch(logFailure)
      await isolatedTasks.removeAbandonedIntegrations().catch(logFailure)
    }
  }
}
