import { turnAnswers } from '../../shared/daemon/turn-answers.ts'
import { type ArtifactMarker, type MessagePart, messageText } from '../../shared/tasks/message-parts.ts'
import type { ProviderBlock, ProviderMessage, RunningTurn, ThreadState, ThreadStore } from '../contracts.ts'
import { reconcileProviderInput } from '../model/history-repair.ts'

export function appendProviderMessage(
  store: ThreadStore,
  state: ThreadState,
  message: ProviderMessage,
): void {
  // The history is loaded lazily from the log. Load it before appending, or it would hold the message twice.
  const { providerMessages, thread } = state
  store.appendInternal(thread.id, { recordType: 'provider/message', threadId: thread.id, message })
  providerMessages.push(message)
}

/** Adds the person's words behind whatever state the last turn left the history in. */
export function appendProviderInputAfterRecovery(
  store: ThreadStore,
  state: ThreadState,
  turnId: string,
  input: ProviderBlock[],
): void {
  const { dropLast, content } = reconcileProviderInput(state.providerMessages, input)
  if (dropLast) {
    const threadId = state.thread.id
    const reason = 'interrupted_pause_turn'
    store.appendInternal(threadId, { recordType: 'provider/drop-last', threadId, reason })
    state.providerMessages.pop()
  }
  appendProviderMessage(store, state, { role: 'user', content, inputOf: turnId })
}

/** Gives the model what the person has added since the turn began. */
export function appendSteeringInput(
  store: ThreadStore,
  state: ThreadState,
  { turnId, steering }: RunningTurn,
): void {
  for (const parts of steering.splice(0)) {
    const text =
      'The person added this direction while you were working. Treat it as the newest instruction and adjust the current task now.'
    appendProviderInputAfterRecovery(store, state, turnId, [
      { type: 'text', text },
      ...providerContentFromParts(parts),
    ])
  }
}

/** Gives the model those messages of a turn that were logged, but not yet in its history, when a daemon died. */
export function appendUnreadInput(store: ThreadStore, state: ThreadState, turnId: string): void {
  // An empty history is made anew from the timeline, which holds these messages.
  if (state.providerMessages.length === 0) return
  const read = state.providerMessages.filter(({ inputOf }) => inputOf === turnId).length
  const written = [...state.items.values()].flatMap(item =>
    item.type === 'userMessage' && item.turnId === turnId ? [item.parts] : [],
  )
  for (const parts of written.slice(read))
    appendProviderInputAfterRecovery(store, state, turnId, providerContentFromParts(parts))
}

/** Of earlier turns, what was asked and answered: the history of a thread whose own is gone. */
export function providerHistoryBeforeTurn(state: ThreadState, turnId: string): ProviderMessage[] {
  const answers = turnAnswers(state.items.values())
  return [...state.items.values()].flatMap((item): ProviderMessage[] => {
    if (item.turnId === turnId) return []
    if (item.type === 'userMessage') {
      return [{ role: 'user', content: providerContentFromParts(item.parts), inputOf: item.turnId }]
    }
    if (item.type === 'agentMessage' && answers.has(item)) {
      return [{ role: 'assistant', content: [{ type: 'text', text: item.text }] }]
    }
    return []
  })
}

export function providerContentFromParts(parts: readonly MessagePart[]): ProviderBlock[] {
  const text = messageText(parts)
  const files = parts.flatMap((part): ProviderBlock[] => {
    if (part.type !== 'artifact') return []
    const { artifact } = part
    const file = { type: 'ostrel_artifact', artifact } satisfies ArtifactMarker
    // A document's block bears a title, but a picture's has no room for one.
    return artifact.format === 'image' ? [{ type: 'text', text: `${artifact.name}:` }, file] : [file]
  })
  return text || files.length === 0 ? [{ type: 'text', text }, ...files] : files
}
