import type { ProviderBlock } from '../../../src/agentd/contracts.ts'

/**
 * What the model says in one step: whole content blocks, and functions for what happens meanwhile. The rest of the
 * step waits for them.
 */
export type Step = readonly (ProviderBlock | (() => unknown))[]

export const say = (text: string): ProviderBlock => ({ type: 'text', text })
export const think = (thinking: string): ProviderBlock => ({
  type: 'thinking',
  thinking,
  signature: 'sealed',
})

let calls = 0
export const call = (name: string, input: object = {}): ProviderBlock => ({
  type: 'tool_use',
  id: `toolu_${++calls}`,
  name,
  input,
})

/** A search of the provider's own. Without its result behind it the step is only paused, and the next one begins with it. */
export const search = (id: string, query: string): ProviderBlock => ({
  type: 'server_tool_use',
  id,
  name: 'web_search',
  input: { query },
})
export const searchResult = (id: string, url: string): ProviderBlock => ({
  type: 'web_search_tool_result',
  tool_use_id: id,
  content: [{ type: 'web_search_result', title: 'A source', url, encrypted_content: 'sealed' }],
})

/** Ends the answer for another reason than its blocks imply, such as "max_tokens". */
export const stopFor = (reason: string): ProviderBlock => ({ type: 'stop_reason', reason })

/** Ends the stream as a failed request to the provider does. */
export const fails = (message: string, status?: number) => () => {
  throw Object.assign(new Error(message), { status })
}

/**
 * Holds up an answer: put `here` into its step, and call `release` to let it go on. `reached` tells that it has come so
 * far.
 */
export function pause() {
  let arrive = () => {}
  let release = () => {}
  const reached = new Promise<void>(resolve => {
    arrive = resolve
  })
  const released = new Promise<void>(resolve => {
    release = resolve
  })
  const here = () => {
    arrive()
    return released
  }
  return { here, reached, release }
}

/** The step as the provider streams it: text comes word by word, and all of it before the reason to stop. */
export async function* streamStep(step: Step): AsyncGenerator<object> {
  const usage = { input_tokens: 100, output_tokens: 1 }
  yield {
    type: 'message_start',
    message: { id: 'msg', model: 'scripted', role: 'assistant', content: [], usage },
  }
  const reason = stopReason(step)
  const last = step.findLast(part => typeof part !== 'function' && part.type !== 'stop_reason')
  let index = 0
  for (const part of step) {
    if (typeof part === 'function') {
      await part()
      continue
    }
    if (part.type === 'stop_reason') continue
    const { start, deltas } = inPieces(part, reason === 'max_tokens' && part === last)
    yield { type: 'content_block_start', index, content_block: start }
    for (const delta of deltas) yield { type: 'content_block_delta', index, delta }
    yield { type: 'content_block_stop', index }
    index++
  }
  const delta = { stop_reason: reason }
  yield { type: 'message_delta', delta, usage: { output_tokens: 50 } }
  yield { type: 'message_stop' }
}

/** A tool call that is cut off ends in the middle of its input. */
function inPieces(block: ProviderBlock, isCutOff: boolean): { start: object; deltas: object[] } {
  switch (block.type) {
    case 'text': {
      const words = String(block.text).match(/\S*\s*/g) ?? []
      const citations = Array.isArray(block.citations) ? block.citations : []
      return {
        start: { ...block, text: '', ...(citations.length > 0 && { citations: [] }) },
        deltas: [
          ...citations.map(citation => ({ type: 'citations_delta', citation })),
          ...words.filter(Boolean).map(text => ({ type: 'text_delta', text })),
        ],
      }
    }
    case 'thinking':
      return {
        start: { type: 'thinking', thinking: '', signature: '' },
        deltas: [
          { type: 'thinking_delta', thinking: block.thinking },
          { type: 'signature_delta', signature: block.signature },
        ],
      }
    case 'compaction': {
      const { type, ...summary } = block
      return {
        start: { type, content: null, encrypted_content: null },
        deltas: [{ type: 'compaction_delta', ...summary }],
      }
    }
    case 'tool_use':
    case 'server_tool_use':
      return {
        start: { ...block, input: {} },
        deltas: [
          {
            type: 'input_json_delta',
            partial_json: JSON.stringify(block.input).slice(0, isCutOff ? -1 : undefined),
          },
        ],
      }
    default:
      return { start: block, deltas: [] }
  }
}

/** A step that ends in a search of its own is only paused: the provider goes on with it in the next one. */
function stopReason(step: Step): string {
  const blocks = step.filter(part => typeof part !== 'function')
  const stop = blocks.find(({ type }) => type === 'stop_reason')
  if (stop) return String(stop.reason)
  if (blocks.at(-1)?.type === 'server_tool_use') return 'pause_turn'
  return blocks.some(({ type }) => type === 'tool_use') ? 'tool_use' : 'end_turn'
}
