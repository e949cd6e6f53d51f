/*
 * Carries out a patch call in two passes around an approval. The first pass plans the patch
 * without reading file contents, classifies it, and puts a pending item with the preview on the
 * timeline. If the answer allows it, the second pass plans the same text again, works out the new
 * contents, compares the paths with the approved ones and commits through the journal. Both
 * outcomes close the item through the one finish function, and a change set id is what marks
 * success.
 */
import { basename } from 'node:path'
import * as z from 'zod'
import type { FileChangeItem } from '../../shared/daemon/thread-items.ts'
import { errMessage } from '../../shared/err-message.ts'
import { now } from '../../shared/identifiers.ts'
import { refusalOf } from '../approval/refusal.ts'
import type { Authorize, ThreadStore, ToolCall, ToolResult } from '../contracts.ts'
import { classifyCall } from '../safety/classifier.ts'
import { toolContext } from '../safety/tool-context.ts'
import { beginItem, newItem, startItem } from '../threads/timeline.ts'
import type { ChangeJournal, CommitResult } from './change-journal.ts'
import type { MaterializedChange } from './change-set.ts'
import { materializeChanges } from './materialize-changes.ts'
import { PatchParseError } from './patch-grammar.ts'
import { isLowRiskPatch, type PatchContext, planPatch } from './patch-plan.ts'

export const ApplyPatchArgs = z.strictObject({ patch: z.string().min(1) })
export type ApplyPatchArgs = z.infer<typeof ApplyPatchArgs>

export interface PatchServices {
  store: ThreadStore
  authorize: Authorize
  journal: ChangeJournal
}

export function patchTool(services: PatchServices): (call: ToolCall<ApplyPatchArgs>) => Promise<ToolResult> {
  const { store, authorize, journal } = services

  return async function executePatchTool({ state, turn, callId, input, signal }) {
    const threadId = state.thread.id
    const { cwd, guard, policy } = await toolContext(state)
    // A malformed patch throws here, before there is an item to close. A path that the guard
    // refuses does not throw: it is noted in the plan, which then no longer counts as low risk.
    const plan = await planPatch(input.patch, { cwd, guard })
    const { paths, preview, diffStat, deferredExecutionPaths } = plan
    // The paths and the preview given here are the same values that the approval shows, so the
    // fingerprint can be made again from what was shown.
    const classification = classifyCall({
      tool: 'apply_patch',
      argvTokens: paths,
      writePaths: paths,
      deferredExecutionPaths,
      actionText: preview,
      cwd,
      lowRiskPatch: isLowRiskPatch(plan),
      policy,
    })
    // The decision is "denied" until an answer replaces it, so a pending item never reads as
    // approved.
    const item: FileChangeItem = {
      ...newItem(turn.id),
      type: 'fileChange',
      callId,
      paths,
      diffStat,
      status: 'pending',
      patchPreview: preview,
      rung: classification.rung,
      decision: 'denied',
      reversible: true,
    }
    const finish = beginItem(store, state, item)
    store.publish(threadId, 'item/fileChange/patchUpdated', {
      threadId,
      itemId: item.id,
      patchPreview: preview,
    })

    const detail = { callId, preview, paths, diffStat, deferredExecutionPaths, reversible: true } as const
    const answer = await authorize(state, turn, classification, { kind: 'file', ...detail }, signal)
    const { decision } = answer
    // Measured from the item's creation, so it includes the wait for the answer.
    const elapsed = () => ({ durationMs: now() - item.createdAt })
    if (!answer.allowed) {
      const refusal = refusalOf(answer)
      finish({ decision, ...refusal.item, ...elapsed() })
      return refusal.result
    }

    startItem(store, state, { ...item, decision, status: 'running' })
    const { text, changeSetId } = await applyPatchTool(
      input.patch,
      paths,
      await toolContext(state),
      changes => journal.commit(cwd, turn.id, callId, changes),
    )
    // applyPatchTool leaves out the id when it refuses or fails, and then the text holds the
    // reason.
    const isApplied = changeSetId !== undefined
    finish({
      decision,
      resultSummary: text,
      ...(isApplied
        ? { status: 'completed', changeSetId, undoStatus: 'available' }
        : { status: 'failed', reversible: false }),
      ...elapsed(),
    })
    return { success: isApplied, text, paths }
  }
}

/**
 * Plans the patch again and applies it. The files may have changed during the wait for the approval, so the earlier
 * plan is not reused.
 * @internal Exported for tests.
 */
export async function applyPatchTool(
  patch: string,
  approvedPaths: readonly string[],
  context: PatchContext,
  commit: (changes: MaterializedChange[]) => Promise<CommitResult>,
): Promise<{ text: string; changeSetId?: string }> {
  const { ops, diffStat, denial } = await planPatch(patch, context)
  if (denial !== undefined) return { text: `That change is refused: ${denial}` }
  try {
    const changes = await materializeChanges(ops, context)
    // Compared by position, so the changes must come in the order of the planned paths. With
    // "/w/docs/x" approved and "/w/other/x" resolved now, the patch stops before the commit.
    if (changes.some(({ path }, at) => path !== approvedPaths[at])) {
      throw new PatchParseError('a file lies elsewhere now than when the change was approved')
    }
    const { changeSetId, paths } = await commit(changes)
    // One path gives "Applied to a.txt (+1 / -1).", two give "Applied to 2 files (+2 / -1).".
    const [only = '', ...more] = paths
    const what = more.length === 0 ? basename(only) : `${paths.length} files`
    return { text: `Applied to ${what} (+${diffStat.added} / -${diffStat.removed}).`, changeSetId }
  } catch (error) {
    // The full stop is added here, so the messages thrown above end without one.
    return { text: `The patch was rolled back: ${errMessage(error)}.` }
  }
}
