import type { WebResearchItem } from '../../shared/daemon/thread-items.ts'
import type { TurnRecord } from '../../shared/daemon/threads.ts'
import type { ProviderBlock, ThreadState, ThreadStore } from '../contracts.ts'
import { recordOf, stringOf } from '../lenient-json.ts'
import type { ServerTool } from '../model/cache-discipline.ts'
import { newItem } from '../threads/timeline.ts'
import {
  parseWebFetchResult,
  parseWebSearchResult,
  type WebResult,
  webServerTools,
} from '../tools/web-tools.ts'
import { WEB_TOOL_LIMITS } from '../turn-limits.ts'

export type WebActivity = ReturnType<typeof webActivity>

/** Shows what the provider looks up on the web during a turn, and holds the turn to its limits. */
export function webActivity(store: ThreadStore, state: ThreadState, turn: TurnRecord) {
  const threadId = state.thread.id
  const items = new Map<string, WebResearchItem>()
  const left = { ...WEB_TOOL_LIMITS }

  function show(
    method: 'item/started' | 'item/completed',
    callId: string,
    changes: Partial<WebResearchItem> & Pick<WebResearchItem, 'tool'>,
  ): void {
    const item: WebResearchItem = {
      ...newItem(turn.id),
      type: 'webResearch',
      callId,
      status: 'running',
      input: '',
      results: [],
      ...items.get(callId),
      ...changes,
    }
    items.set(callId, item)
    store.putItem(state, item)
    store.publish(threadId, method, { threadId, item })
  }

  const finish = (
    block: ProviderBlock,
    tool: WebResearchItem['tool'],
    { sources: results, error }: WebResult,
  ): void =>
    show('item/completed', stringOf(block.tool_use_id), {
      tool,
      results,
      status: error ? 'failed' : 'completed',
      ...(error && { error }),
    })

  /** Called for a web tool call as it begins, and for every finished block. Other kinds of block are ignored. */
  function note(block: ProviderBlock): void {
    if (block.type === 'server_tool_use' && (block.name === 'web_search' || block.name === 'web_fetch')) {
      const callId = stringOf(block.id)
      const asked = recordOf(block.input)
      const input = stringOf(asked.query) || stringOf(asked.url)
      const tool = block.name === 'web_search' ? 'search' : 'fetch'
      if (items.get(callId)?.input !== input) show('item/started', callId, { tool, input })
    } else if (block.type === 'web_search_tool_result') {
      finish(block, 'search', parseWebSearchResult(block.content))
    } else if (block.type === 'web_fetch_tool_result') {
      finish(block, 'fetch', parseWebFetchResult(block.content))
    }
  }

  return {
    note,

    /**
     * Called with a finished answer: counts its lookups against the turn's limits and publishes their results again.
     */
    projectWebActivity(content: readonly ProviderBlock[]): void {
      for (const block of content) {
        if (block.type === 'web_search_tool_result') left.searches--
        if (block.type === 'web_fetch_tool_result') left.fetches--
        note(block)
      }
    },

    /** What the provider may still look up for this turn. */
    serverTools: (): ServerTool[] =>
      state.config.webEnabled ? webServerTools(left.searches, left.fetches) : [],
  }
}
