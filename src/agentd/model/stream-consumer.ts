import type { TokenUsage } from '../../shared/usage.ts'
import { EMPTY_USAGE } from '../../shared/usage.ts'
import type { ProviderBlock, ToolUse } from '../contracts.ts'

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
  onBlockStart?(index: number, block: ProviderBlock): void
  onTextDelta?(text: string, index: number): void
  onThinkingDelta?(text: string, index: number): void
  onToolInputDelta?(partialJson: string, index: number): void
  /** Without a block when the provider gave it up unfinished; such a block is no part of the message. */
  onBlockStop?(index: number, block: ProviderBlock | undefined): void
  onUsage?(usage: TokenUsage): void
}

/** Folds the provider's stream events into one message. Nothing that the provider sends makes it fail. */
export class StreamConsumer {
  /** Set once the provider reported a failure within the stream. */
  providerError: { type: string; message: string } | undefined

  constructor(_callbacks: StreamCallbacks = {}) {}

  accept(_event: unknown): void {}

  finish(): AssembledMessage {
    return { id: '', model: '', role: 'assistant', content: [], stopReason: null, usage: EMPTY_USAGE }
  }

  /** The client tools that the message calls. */
  static toolUses(_message: Pick<AssembledMessage, 'content'>): ToolUse[] {
    return []
  }

  static visibleText(_message: Pick<AssembledMessage, 'content'>): string {
    return ''
  }
}
