import type { ConversationSnapshot, ExecutionEvent } from '../../shared/ipc/execution-events.ts'
import { type SubscribeOptions, subscribe } from './subscribe.ts'

type Source = Pick<SubscribeOptions<ExecutionEvent>, 'signal' | 'attach'> & {
  snapshot: () => Promise<ConversationSnapshot>
}

/** Follows a task or a thread: its snapshot, then its live events. */
export const subscribeToExecution = ({ snapshot, ...source }: Source): AsyncGenerator<ExecutionEvent> =>
  subscribe({ ...source, initial: async () => [await snapshot()], isInSnapshot, merge: mergeDeltas })

/**
 * What must not be applied to a snapshot that already holds it: a piece of text would show twice, and an item's start
 * would empty the text that has come since. Every other event may be repeated.
 */
const isInSnapshot = ({ kind }: ExecutionEvent): boolean =>
  ['itemStarted', 'agentMessageDelta', 'reasoningDelta', 'commandOutputDelta'].includes(kind)

/** A model sends its text in far more pieces than a screen has frames, and each message to the page costs. */
function mergeDeltas(earlier: ExecutionEvent, later: ExecutionEvent): ExecutionEvent | undefined {
  const isText = later.kind === 'agentMessageDelta' || later.kind === 'reasoningDelta'
  if (!isText || earlier.kind !== later.kind || earlier.itemId !== later.itemId) return undefined
  return { ...later, text: earlier.text + later.text }
}
