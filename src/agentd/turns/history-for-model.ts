import { isAtAccountLimit, isOutOfCredit } from '../../shared/account-limits.ts'
import type { TurnRecord } from '../../shared/daemon/threads.ts'
import type { ArtifactMarker } from '../../shared/tasks/message-parts.ts'
import type { ProviderBlock, ProviderMessage, ThreadState } from '../contracts.ts'
import { lastSummary } from '../model/history-repair.ts'
import { workDone } from './continuation.ts'

/**
 * What the model is to have of a thread's history. A turn that it declined, or a file that the provider could not take,
 * would have every later request refused as well. The turns' own records tell of both, so they stay out also when the
 * history was made anew from the timeline.
 */
export function historyForModel(state: ThreadState): ProviderMessage[] {
  let history: ProviderMessage[] = []
  for (const { turn, messages } of byTurn(state)) {
    if (isDeclined(turn)) history.push(...traceOf(state, turn))
    else if (turn && isRefused(turn)) history = withoutFault(history, messages, turn)
    else history.push(...messages)
  }
  return history
}

/**
 * Leaves out what may have made the provider refuse a turn's last request. If that brought new files, it is the one that
 * the error names, or else all of them. If it brought none, but the error names a message or the size of the whole, it is
 * all files of earlier requests. All thoughts go as well: one is refused when something before it has changed.
 */
function withoutFault(
  before: ProviderMessage[],
  messages: readonly ProviderMessage[],
  { errorStatus, error = '' }: TurnRecord,
): ProviderMessage[] {
  const answered = messages.findLastIndex(({ role }) => role === 'assistant') + 1
  const known = [...before, ...messages.slice(0, answered)]
  const asked = messages.slice(answered)
  const isNew = asked.some(({ content }) => content.some(holdsFile))
  const isOlder = !isNew && (errorStatus === 413 || /\bmessages\./.test(error))
  const [, named] = /\bmessages\.\d+\.content\.(\d+)/.exec(error) ?? []
  const kept = asked.map(message => withoutFileAt(Number(named), message) ?? withoutFiles(message))
  return [...(isOlder ? known.map(withoutFiles) : known), ...kept].map(withoutThoughts)
}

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
const isDeclined = (turn: TurnRecord | undefined): turn is TurnRecord =>
  turn?.status === 'failed' && turn.error?.startsWith('refusal:') === true

/** Whether the turn ended at a request that the provider could not take. */
export function isRefused({ status, errorStatus, error = '' }: TurnRecord): boolean {
  const isRefusal = status === 'failed' && (errorStatus === 400 || errorStatus === 413)
  return isRefusal && !isOutOfCredit(error) && !isAtAccountLimit(error)
}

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

const withoutThoughts = (message: ProviderMessage): ProviderMessage => ({
  ...message,
  content: message.content.filter(({ type }) => type !== 'thinking' && type !== 'redacted_thinking'),
})

const withoutFiles = (message: ProviderMessage): ProviderMessage => ({
  ...message,
  content: message.content.map(withoutFile),
})

/** Nothing when the block there is no file. */
function withoutFileAt(at: number, message: ProviderMessage): ProviderMessage | undefined {
  const block = message.content[at]
  return block && holdsFile(block)
    ? { ...message, content: message.content.with(at, withoutFile(block)) }
    : undefined
}

const holdsFile = ({ type, content }: ProviderBlock): boolean =>
  type === 'ostrel_artifact' || (type === 'tool_result' && Array.isArray(content) && content.some(holdsFile))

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
