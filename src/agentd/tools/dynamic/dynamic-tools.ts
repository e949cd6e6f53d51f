/*
 * Hands a tool call of the model to the main process through DynamicToolBridge and writes its
 * course into the thread's timeline. The call's own item is opened before the bridge is asked and
 * finished with the text it returns. Only then follow the items for files, for news of another
 * task and for a browser takeover, so they stand after the call that caused them. The last two
 * need a completed call; files are shown whenever the bridge returns some.
 */
import type { DynamicToolCallItem, TakeoverReason } from '../../../shared/daemon/thread-items.ts'
import type { DynamicToolName } from '../../../shared/daemon/tool-names.ts'
import type { HostLink, ThreadStore, ToolCall, ToolResult } from '../../contracts.ts'
import { recordOf } from '../../lenient-json.ts'
import { addFinishedItem, beginItem, newItem } from '../../threads/timeline.ts'
import { DynamicToolBridge } from './dynamic-tool-bridge.ts'
import { specialistActivity } from './specialist-activity.ts'

export interface DynamicToolUse {
  name: DynamicToolName
  /** As the model sent it. */
  input: unknown
}

/** Runs the tools that the main process serves, and shows in the timeline what came of them. */
export function dynamicTools(services: {
  store: ThreadStore
  host: Pick<HostLink, 'request'>
}): (call: ToolCall<DynamicToolUse>) => Promise<ToolResult> {
  const { store } = services
  const bridge = new DynamicToolBridge(services.host)

  return async function executeDynamicTool({
    state,
    turn,
    callId,
    input: { name: tool, input },
    signal,
    timeLeft,
    awaitsPerson,
  }) {
    const threadId = state.thread.id
    const finish = beginItem<DynamicToolCallItem>(store, state, {
      ...newItem(turn.id),
      type: 'dynamicToolCall',
      tool,
      status: 'running',
      input,
    })

    const call = { threadId, turnId: turn.id, callId, tool, args: input }
    // What is left beside text and files becomes the end of the timeline item, so a decision set
    // on it below reaches both the timeline and the result. Without timeLeft an open card counts
    // as denied, since undefined is not 0.
    const { text, providerContent, ...ending } = await bridge.call(call, signal)
    // Nothing has run while its card was open. At the turn's time limit the main process keeps the card.
    if (ending.status === 'interrupted' && awaitsPerson?.())
      ending.decision = timeLeft?.() === 0 ? 'held' : 'denied'
    const success = ending.status === 'completed'

    finish({ ...ending, output: text })

    for (const { artifact } of providerContent ?? []) {
      addFinishedItem(store, state, {
        ...newItem(turn.id),
        type: 'artifactCreated',
        callId,
        artifact,
        sourceReferences: [],
        status: 'completed',
        resultSummary: `Created ${artifact.name}.`,
      })
    }
    // The thread's items go along so that a repeated wait adds nothing: a second 'completed' for
    // the same task finds 'result' as its latest kind and yields undefined.
    const activity = success && specialistActivity(tool, text, state.items.values())
    if (activity)
      addFinishedItem(store, state, { ...newItem(turn.id), type: 'subAgentActivity', ...activity })
    if (success && tool === 'request_browser_takeover') {
      const reason = recordOf(input).reason as TakeoverReason
      addFinishedItem(store, state, {
        ...newItem(turn.id),
        type: 'browserTakeover',
        reason,
        state: 'requested',
      })
    }
    return { success, text, decision: ending.decision, ...(providerContent && { providerContent }) }
  }
}
