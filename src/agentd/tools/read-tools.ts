/*
 * Runs the tools that only look, and records each call as an item of the thread. A call's path is
 * resolved and classified, then authorized; only then is the item stored and announced, the tool
 * run and the item finished. Refused calls go through the same start and finish, so they show up
 * in the thread too.
 */
import { now, uuidv7 } from '../../shared/identifiers.ts'
import type { LocalToolCallItem } from '../../shared/thread-items.ts'
import { boundUtf8 } from '../bound-utf8.ts'
import type { Authorize, ThreadStore, ToolCall, ToolResult } from '../contracts.ts'
import { classifyCall } from '../safety/classifier.ts'
import { type ToolContext, toolContext } from '../safety/tool-context.ts'
import { type ListDirArgs, listDirTool } from './list-dir.ts'
import { type ReadFileArgs, readFileTool } from './read-file.ts'
import { type SearchArgs, searchTool } from './search.ts'

/**
 * Limits only the preview kept in the item; the model gets the whole text.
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
    const threadId = state.thread.id
    // Taken before the authorization, so `durationMs` includes any wait for it.
    const startedAt = now()
    const context = await toolContext(state)
    // An empty path counts as a missing one and means the working directory.
    const candidate = use.input.path || context.cwd
    // Only the path is used here, for the classification and the item. `listDirTool` validates
    // again and words the refusal itself.
    const { path } = await context.guard.validate(candidate, context.cwd, 'read')
    const classification = classifyCall({
      tool: use.name,
      argvTokens: [candidate],
      cwd: context.cwd,
      readPaths: [path],
      policy: context.policy,
    })
    // Nothing has been stored yet, so a rejection here leaves no item open.
    const { allowed, decision, reason, endCause } = await authorize(state, turn, classification)

    let item: LocalToolCallItem = {
      id: uuidv7(),
      turnId: turn.id,
      type: 'localToolCall',
      callId,
      tool: use.name,
      status: allowed ? 'running' : endCause ? 'interrupted' : 'failed',
      input: use.input,
      paths: [path],
      outputPreview: '',
      rung: classification.rung,
      decision,
      createdAt: startedAt,
    }
    store.putItem(state, item)
    store.publish(threadId, 'item/started', { threadId, item })
    // Makes a new object instead of changing the old one, so the item already published as started
    // keeps its state.
    const finish = (changes: Partial<LocalToolCallItem>) => {
      item = { ...item, ...changes }
      store.putItem(state, item)
      store.publish(threadId, 'item/completed', { threadId, item })
    }
    if (!allowed) {
      // The status was settled when the item was made: `interrupted` with an `endCause`, otherwise
      // `failed`.
      finish({ resultSummary: reason })
      return { success: false, text: reason, ...(endCause && { endCause }) }
    }

    // If this throws, `finish` is not reached and the error goes on to `toolFailureAsResult`.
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
  switch (use.name) {
    case 'read_file':
      return readFileTool(use.input, context)
    case 'list_dir':
      return listDirTool(use.input, context)
    case 'search':
      return searchTool(use.input, context)
  }
}
