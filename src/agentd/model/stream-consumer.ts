import type { BetaRawContentBlockDelta, BetaRawMessageStreamEvent } from '@anthropic-ai/sdk/resources/beta'
import { isRecord } from '../../shared/is-record.ts'
import { EMPTY_USAGE, type TokenUsage } from '../../shared/usage.ts'
import type { ProviderBlock, ToolUse } from '../contracts.ts'
import { type Members, recordOf, stringOf } from '../lenient-json.ts'

export interface AssembledMessage {
  id: string
  model: string
  role: 'assistant'
  /** In the provider's own shape, to go back to it as it is. */
  content: ProviderBlock[]
  stopReason: string | null
  usage: TokenUsage
}

export interface StreamCallbacks {
  onBlockStart?: (index: number, block: ProviderBlock) => void
  onTextDelta?: (text: string, index: number) => void
  onThinkingDelta?: (text: string, index: number) => void
  onToolInputDelta?: (partialJson: string, index: number) => void
  /** Without a block when the provider gave it up unfinished; such a block is no part of the message. */
  onBlockStop?: (index: number, block: ProviderBlock | undefined) => void
  onUsage?: (usage: TokenUsage) => void
}

/** A block as it arrives; its pieces are joined only when somebody wants the block whole. */
interface OpenBlock {
  raw: Members
  text: string[]
  thinking: string[]
  signature: string[]
  input: string[]
  citations: unknown[]
}

/** Folds the provider's stream events into one message. Nothing that the provider sends makes it fail. */
export class StreamConsumer {
  readonly #callbacks: StreamCallbacks
  readonly #blocks = new Map<number, OpenBlock>()
  #id = ''
  #model = ''
  #stopReason: string | null = null
  #usage: TokenUsage = EMPTY_USAGE
  #providerError: { type: string; message: string } | undefined

  constructor(callbacks: StreamCallbacks = {}) {
    this.#callbacks = callbacks
  }

  /** A failure that the provider reported within the stream, which then still ends like any other. */
  get providerError(): { type: string; message: string } | undefined {
    return this.#providerError
  }

  accept(event: unknown): void {
    const members = recordOf(event)
    const { index } = members
    switch (members.type as BetaRawMessageStreamEvent['type'] | 'error') {
      case 'message_start': {
        const message = recordOf(members.message)
        this.#id = stringOf(message.id)
        this.#model = stringOf(message.model)
        this.#stopReason = stringOf(message.stop_reason) || null
        this.#countUsage(message.usage)
        break
      }
      case 'content_block_start':
        if (typeof index === 'number') {
          const { raw } = this.#startBlock(index, recordOf(members.content_block))
          this.#callbacks.onBlockStart?.(index, raw as ProviderBlock)
        }
        break
      case 'content_block_delta':
        if (typeof index === 'number' && members.delta) this.#foldDelta(index, recordOf(members.delta))
        break
      case 'content_block_stop':
        if (typeof index === 'number') {
          // The model was cut off or replaced within this block: it can neither be run nor be sent back.
          if (members.incomplete === true) this.#blocks.delete(index)
          const block = this.#blocks.get(index)
          this.#callbacks.onBlockStop?.(index, block && wholeBlock(block))
        }
        break
      case 'message_delta':
        this.#stopReason = stringOf(recordOf(members.delta).stop_reason) || this.#stopReason
        this.#countUsage(members.usage)
        break
      case 'error': {
        const error = recordOf(members.error)
        this.#providerError = {
          type: stringOf(error.type) || 'api_error',
          message: stringOf(error.message) || 'the model stream reported an error',
        }
      }
    }
  }

  /** The message, once the stream has ended. */
  finish(): AssembledMessage {
    return {
      id: this.#id,
      model: this.#model,
      role: 'assistant',
      content: [...this.#blocks.values()].map(wholeBlock),
      stopReason: this.#stopReason,
      usage: this.#usage,
    }
  }

  /** The client tools that a message calls. */
  static toolUses({ content }: Pick<AssembledMessage, 'content'>): ToolUse[] {
    return content.flatMap(({ type, id, name, input }) =>
      type === 'tool_use' && typeof id === 'string' && typeof name === 'string' ? [{ id, name, input }] : [],
    )
  }

  static visibleText({ content }: Pick<AssembledMessage, 'content'>): string {
    return content.map(block => (block.type === 'text' ? stringOf(block.text) : '')).join('')
  }

  #startBlock(index: number, content: Members): OpenBlock {
    const block = { raw: { ...content }, text: [], thinking: [], signature: [], input: [], citations: [] }
    this.#blocks.set(index, block)
    return block
  }

  #foldDelta(index: number, delta: Members): void {
    const block = this.#blocks.get(index) ?? this.#startBlock(index, {})
    const { onTextDelta, onThinkingDelta, onToolInputDelta } = this.#callbacks
    const take = (pieces: string[], member: string, tell?: (piece: string, index: number) => void) => {
      const piece = stringOf(delta[member])
      pieces.push(piece)
      if (piece) tell?.(piece, index)
    }
    switch (delta.type as BetaRawContentBlockDelta['type']) {
      case 'text_delta':
        take(block.text, 'text', onTextDelta)
        break
      case 'thinking_delta':
        take(block.thinking, 'thinking', onThinkingDelta)
        break
      case 'signature_delta':
        take(block.signature, 'signature')
        break
      case 'input_json_delta':
        take(block.input, 'partial_json', onToolInputDelta)
        break
      case 'citations_delta':
        if (delta.citation !== undefined) block.citations.push(delta.citation)
        break
      case 'compaction_delta':
        // The compaction summary and its encrypted form must go back unchanged, or every later request pays for a new
        // compaction.
        Object.assign(block.raw, delta, { type: block.raw.type })
    }
  }

  #countUsage(reported: unknown): void {
    if (!reported) return
    this.#usage = mergeUsage(this.#usage, recordOf(reported))
    this.#callbacks.onUsage?.(this.#usage)
  }
}

function wholeBlock({ raw, text, thinking, signature, input, citations }: OpenBlock): ProviderBlock {
  const isTool = raw.type === 'tool_use' || raw.type === 'server_tool_use' || raw.type === 'mcp_tool_use'
  return {
    ...(raw as ProviderBlock),
    ...((raw.type === 'text' || text.length > 0) && { text: text.join('') }),
    ...((raw.type === 'thinking' || thinking.length > 0) && { thinking: thinking.join('') }),
    ...(signature.length > 0 && { signature: signature.join('') }),
    ...((isTool || input.length > 0) && { input: safeParseJson(input.join('')) }),
    ...(citations.length > 0 && { citations }),
  }
}

/**
 * Always returns an object, since the provider accepts no other tool input in the history. Input that was cut off or
 * is no object is wrapped, and fails the tool's validation, which tells the model.
 */
function safeParseJson(json: string): Members {
  if (!json.trim()) return {}
  try {
    const input: unknown = JSON.parse(json)
    if (isRecord(input)) return input
  } catch {
    // Not JSON: handed on as it came, like everything else that is no object.
  }
  return { __unparsed_input__: json }
}

/** The provider reports running totals, so each counter replaces its earlier value. */
function mergeUsage(before: TokenUsage, reported: Members): TokenUsage {
  const written = recordOf(reported.cache_creation)
  const server = recordOf(reported.server_tool_use)
  const total = (value: unknown, earlier = 0) => (Number.isFinite(value) ? (value as number) : earlier)
  return {
    inputTokens: total(reported.input_tokens, before.inputTokens),
    outputTokens: total(reported.output_tokens, before.outputTokens),
    cacheReadInputTokens: total(reported.cache_read_input_tokens, before.cacheReadInputTokens),
    cacheCreationInputTokens: total(reported.cache_creation_input_tokens, before.cacheCreationInputTokens),
    cacheCreation5mInputTokens: total(written.ephemeral_5m_input_tokens, before.cacheCreation5mInputTokens),
    cacheCreation1hInputTokens: total(written.ephemeral_1h_input_tokens, before.cacheCreation1hInputTokens),
    webSearchRequests: total(server.web_search_requests, before.webSearchRequests),
    webFetchRequests: total(server.web_fetch_requests, before.webFetchRequests),
  }
}
