import { followPath } from '../../foundation/link/index.ts'
import { mapWireEvent, type StreamEvent } from './stream-event.ts'

/** Anything that can feed a stream store. */
export interface ConversationSource {
  /** Returns the function that stops the delivery. */
  subscribe(threadKey: string, onEvent: (event: StreamEvent) => void): () => void
}

/** The events of one task from the main process. After a break it reconnects, and starts again with a snapshot. */
export function makeConversationSource(
  conversationId: string | null | undefined,
  onReconnecting?: (isReconnecting: boolean) => void,
): ConversationSource {
  return {
    subscribe(_threadKey, onEvent) {
      if (!conversationId) return () => {}
      const unsubscribe = followPath(
        'conversations.messages',
        { conversationId },
        {
          next(wireEvent) {
            onReconnecting?.(false)
            const event = mapWireEvent(wireEvent)
            if (event) onEvent(event)
          },
          error: () => onReconnecting?.(true),
          complete: () => onReconnecting?.(true),
        },
      )
      return () => {
        unsubscribe()
        onReconnecting?.(false)
      }
    },
  }
}
