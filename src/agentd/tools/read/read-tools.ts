/*
 * Takes a validated call of a looking tool from request to finished timeline item. The path is
 * resolved by the guard, the call is classified and put to the authorizer, and only then is the
 * item begun. A refused call gets an item as well but never reaches its tool; an allowed one is
 * run, and its outcome closes the item.
 */
import type { LocalToolCallItem } from '../../../shared/daemon/thread-items.ts'
import { now } from '../../../shared/identifiers.ts'
import { refusalOf } from '../../approval/refusal.ts'
import { boundUtf8 } from '../../bound-utf8.ts'
import type { Authorize, ThreadStore, ToolCall, ToolResult } from '../../contracts.ts'
import { classifyCall } from '../../safety/classifier.ts'
import { type ToolContext, toolContext } from '../../safety/tool-context.ts'
import { beginItem, newItem } from '../../threads/timeline.ts'
import { type ListDirArgs, listDirTool } from './list-dir.ts'
import { type ReadFileArgs, readFileTool } from './read-file.ts'
import { type SearchArgs, searchTool } from './search.ts'

/**
 * Limits only the preview kept in the item; the caller gets the whole text.
 */
const ITEM_PREVIEW_BYTES = 2000

/** A validated call of one of the tools that only look. */
export type ReadToolUse =
  | { name: 'read_file'; input: ReadFileArgs }
  | { name: 'list_dir'; input: ListDirArgs }
  | { name: 'search'; input: SearchArgs }

export interface ReadServices {
  store: ThreadStore
  authorize: Authorize
}

export function readTools({
  store,
  authorize,
}: ReadServices): (call: ToolCall<ReadToolUse>) => Promise<ToolResult> {
  return async function executeReadTool({ state, turn, callId, input: use }) {
    const startedAt = now()
    const context = await toolContext(state)
    // An empty path means the working folder, just as a missing one does.
    const candidate = use.input.path || context.cwd
    // The verdict itself is not acted on here. The path goes to the classifier, and the tools ask
    // the guard again when they open or search.
    const { path } = await context.guard.validate(candidate, context.cwd, 'read')
    const classification = classifyCall({
      tool: use.name,
      argvTokens: [candidate],
      cwd: context.cwd,
      readPaths: [path],
      policy: context.policy,
    })
    const answer = await authorize(state, turn, classification)
    const refusal = answer.allowed ? undefined : refusalOf(answer)

    // Begun after the decision, so that a refused call never appears as running.
    const finish = beginItem<LocalToolCallItem>(store, state, {
      ...newItem(turn.id),
      type: 'localToolCall',
      callId,
      tool: use.name,
      status: refusal?.item.status ?? 'running',
      input: use.input,
      paths: [path],
      outputPreview: '',
      rung: classification.rung,
      decision: answer.decision,
      createdAt: startedAt,
    })
    if (refusal) {
      finish(refusal.item)
      return refusal.result
    }

    const result = await runReadTool(use, context)
    finish({
      status: result.success ? 'completed' : 'failed',
      paths: result.paths ?? [],
      outputPreview: boundUtf8(result.text, ITEM_PREVIEW_BYTES),
      resultSummary: result.success ? `${use.name} completed.` : result.text,
      durationMs: now() - startedAt,
    })
    return result
  }
}

function runReadTool(use: ReadToolUse, context: ToolContext): Promise<ToolResult> {
  // Without a default the compiler demands a case for each new tool name.
  switch (use.name) {
    case 'read_file':
      return readFileTool(use.input, context)
    case 'list_dir':
      return listDirTool(use.input, context)
    case 'search':
      return searchTool(use.input, context)
  }
}
