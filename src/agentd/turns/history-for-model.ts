import type { TurnRecord } from '../../shared/daemon/threads.ts'
import type { FailureKind, TurnFailure } from '../../shared/daemon/turn-failure.ts'
import type { ArtifactMarker, ArtifactRef } from '../../shared/tasks/message-parts.ts'
import type { ProviderBlock, ProviderMessage, ThreadState } from '../contracts.ts'
import { isThought, lastSummary, repairHistory } from '../model/history-repair.ts'
import { workDone } from './continuation.ts'

/**
 * What the model is to have of a thread's history. A turn that it declined, or a file that the provider could not take,
 * would have every later request refused as well. The turns' own records tell of both, so they stay out also when the
 * history was made anew from the timeline.
 */
export function historyForModel(state: ThreadState): ProviderMessage[] {
  let history: ProviderMessage[] = []
  for (const { turn, messages } of byTurn(state)) {
    if (turn && isDeclined(turn)) history.push(...traceOf(state, turn))
    else if (turn?.failure?.kind === 'foreign_search') history = withoutSearches([...history, ...messages])
    else if (turn?.failure && isRefused(turn)) history = withoutFault(history, messages, turn.failure)
    else history.push(...messages)
  }
  return history
}

/**
 * Leaves out what may have made the provider refuse a turn's last request: of the files that this request added, the one
 * that the provider named, or else all of them; only pictures, if it spoke of one. If the request added none, and the
 * fault does lie in a file, all earlier files go. All thoughts go as well: the provider refuses one when something before
 * it has changed.
 */
function withoutFault(
  before: readonly ProviderMessage[],
  messages: readonly ProviderMessage[],
  { kind, at }: TurnFailure,
): ProviderMessage[] {
  const sent = [...before, ...messages]
  const answered = messages.findLastIndex(({ role }) => role === 'assistant') + 1
  const isSuspect = ({ format }: ArtifactRef) => kind !== 'unreadable_picture' || format === 'image'
  const added = messages
    .slice(answered)
    .flatMap(({ content }) => content.filter(block => filesIn(block).some(isSuspect)))
  const named = at && repairHistory(sent)[at.message]?.content[at.block]
  const suspects = named && added.includes(named) ? [named] : added
  const isOlder = added.length === 0 && (at !== undefined || FILE_FAULTS.includes(kind))
  return sent.map(message => ({
    ...message,
    content: message.content
      .filter(block => !isThought(block))
      .map(block => (isOlder || suspects.includes(block) ? withoutFile(block) : block)),
  }))
}

/**
 * Leaves out what another account has searched for, which the provider refuses: the searches, what quotes them, and all
 * thoughts, as above. The results need no mention, since none is sent without its call.
 */
const withoutSearches = (sent: readonly ProviderMessage[]): ProviderMessage[] =>
  sent.map(message => ({
    ...message,
    content: message.content
      .filter(
        block => !isThought(block) && !(block.type === 'server_tool_use' && block.name === 'web_search'),
      )
      .map(block => (block.type === 'text' ? { type: 'text', text: block.text } : block)),
  }))

/**
 * Lets go of the turns that the provider's last summary stands for. Called before the first turn of a request: when its
 * message is edited, all turns of the request are taken back, and what came before them is needed again.
 */
export function forgetSummarized(state: ThreadState): void {
  const turns = byTurn(state)
  const latest = latestWithSummary(turns)
  if (latest > 0) state.providerMessages = turns.slice(latest).flatMap(({ messages }) => messages)
}

/** Whether the model still reads the person's words in a turn, with their files, and not only a summary of them. */
export function isStillRead(state: ThreadState, turnId: string): boolean {
  if (isDeclined(state.turns.get(turnId))) return false
  const turns = byTurn(state)
  // An empty history is made anew from the timeline, which holds these words.
  return turns.length === 0 || turns.findIndex(({ turn }) => turn?.id === turnId) > latestWithSummary(turns)
}

const latestWithSummary = (turns: ReturnType<typeof byTurn>): number =>
  turns.findLastIndex(({ turn, messages }) => !isDeclined(turn) && lastSummary(messages) >= 0)

/** Whether the model would not do what was asked. */
const isDeclined = (turn: TurnRecord | undefined): boolean => turn?.failure?.kind === 'declined'

const FILE_FAULTS: readonly FailureKind[] = ['request_too_large', 'unreadable_file', 'unreadable_picture']
const REFUSALS: readonly FailureKind[] = [
  'invalid_request',
  'foreign_search',
  'prompt_too_long',
  ...FILE_FAULTS,
]

/** Whether the turn ended at a request that the provider could not take. */
export const isRefused = ({ failure }: TurnRecord): boolean =>
  failure !== undefined && REFUSALS.includes(failure.kind)

function byTurn({ turns, providerMessages }: ThreadState) {
  const parts: { turn: TurnRecord | undefined; messages: ProviderMessage[] }[] = []
  let messages: ProviderMessage[] = []
  let turnId: string | undefined
  for (const message of providerMessages) {
    const { inputOf = turnId } = message
    if (parts.length === 0 || inputOf !== turnId) {
      messages = []
      parts.push({ turn: turns.get(inputOf ?? ''), messages })
    }
    turnId = inputOf
    messages.push(message)
  }
  return parts
}

function traceOf(state: ThreadState, { id }: TurnRecord): ProviderMessage[] {
  const done = workDone(state, [id])
  if (!done) return []
  const text = `A request that you declined has been taken out here. What was done for it before stays:${done}`
  return [{ role: 'user', content: [{ type: 'text', text }] }]
}

/** The file that a block stands for, or those that came with a tool's result. */
function filesIn(block: ProviderBlock): ArtifactRef[] {
  if (block.type === 'ostrel_artifact') return [(block as unknown as ArtifactMarker).artifact]
  return block.type === 'tool_result' && Array.isArray(block.content) ? block.content.flatMap(filesIn) : []
}

function withoutFile(block: ProviderBlock): ProviderBlock {
  if (block.type === 'ostrel_artifact') {
    const { name } = (block as unknown as ArtifactMarker).artifact
    const text = `[The model's service refused a request with the file ${JSON.stringify(name)}, so it is left out here.]`
    return { type: 'text', text }
  }
  return block.type === 'tool_result' && Array.isArray(block.content)
    ? { ...block, content: block.content.map(withoutFile) }
    : block
}
