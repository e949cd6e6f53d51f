import type { ProviderBlock, ProviderMessage } from '../contracts.ts'
import { listOf, recordOf, stringOf } from '../lenient-json.ts'
import { repeatableBlock } from './request-blocks.ts'

/** Answers a tool call that did not run to its end. */
export function unfinishedToolResult(toolUseId: string): ProviderBlock {
  return {
    type: 'tool_result',
    tool_use_id: toolUseId,
    is_error: true,
    content:
      'The local runtime restarted before this tool completed. Do not assume it ran; inspect current state before retrying.',
  }
}

/**
 * The content of a turn's first message: a result for every tool call that the last turn left open, then the input.
 * `dropLast` says that the history ends in a paused answer, which has to go, or the provider would continue it.
 */
export function reconcileProviderInput(
  history: readonly ProviderMessage[],
  input: readonly ProviderBlock[],
): { dropLast: boolean; content: ProviderBlock[] } {
  const dropLast = history.at(-1)?.stopReason === 'pause_turn'
  const last = history.at(dropLast ? -2 : -1)
  return { dropLast, content: [...callIds(last?.content ?? []).map(unfinishedToolResult), ...input] }
}

const callIds = (content: readonly ProviderBlock[]): string[] =>
  content.filter(({ type, id }) => type === 'tool_use' && id).map(({ id }) => stringOf(id))

/** The provider's own summary of all that came before it. One without content is a failed one, which it ignores. */
const isSummary = ({ type, content }: ProviderBlock): boolean => type === 'compaction' && Boolean(content)

/** Where the message with the provider's last summary is; -1 without one. */
export const lastSummary = (history: readonly ProviderMessage[]): number =>
  history.findLastIndex(({ content }) => content.some(isSummary))

/** From the last summary on, for the provider ignores all before it; and of the answers, what a request may repeat. */
function sendable(history: readonly ProviderMessage[]): readonly ProviderMessage[] {
  const start = lastSummary(history)
  const summary = history[start]
  if (summary) {
    const { role, content } = summary
    const rest = content.slice(content.findLastIndex(isSummary))
    return [{ role, content: rest }, ...history.slice(start + 1)].map(repeatable)
  }
  return history.map(repeatable)
}

function repeatable(message: ProviderMessage): ProviderMessage {
  const { role, content } = message
  // Nearly every message passes as it is, and a long history has thousands.
  if (role === 'user' || content.every(block => repeatableBlock(block) === block)) return message
  return { role, content: content.flatMap(block => repeatableBlock(block) ?? []) }
}

/**
 * The history as the provider accepts it: one message that it refuses would fail every later turn of the thread.
 * What has no fault passes as it is, so that the provider's cache holds.
 */
export function repairHistory(given: readonly ProviderMessage[]): ProviderMessage[] {
  const history = sendable(given)
  const answered = new Set<unknown>()
  for (const { content } of history) for (const block of content) answered.add(block.tool_use_id)
  const lastSpoken = history.findLastIndex(({ content }) =>
    content.some(({ type }) => type !== 'tool_result'),
  )
  const accepted: ProviderMessage[] = []
  // `undefined` is the call id of every block that is not a tool result, so those blocks always pass.
  const called = new Set<unknown>([undefined])
  let owed: ProviderBlock[] = []

  for (const [at, { role, content }] of history.entries()) {
    // A history begins with the person, even when their first message held nothing that can be sent, or with a summary.
    if (accepted.length === 0 && role === 'assistant' && !content.some(isSummary)) continue
    for (const { id } of content) called.add(id)
    // A server tool call may stay without its result while only tool results follow: the provider resumes it then.
    const isOpen = ({ type, id }: ProviderBlock) =>
      type === 'server_tool_use' && !answered.has(id) && at < lastSpoken
    const kept = content
      .filter(block => isSendable(block) && called.has(block.tool_use_id) && !isOpen(block))
      .map(textOnlyWhenFailed)
    // An answer cannot end in a thought, as one does that was cut off while the model was thinking.
    while (role === 'assistant' && isThought(kept.at(-1))) kept.pop()
    if (kept.length === 0) continue
    if (role === 'assistant' && owed.length > 0) accepted.push({ role: 'user', content: owed })
    accepted.push({ role, content: role === 'user' ? [...owed, ...kept] : kept })
    owed = callIds(kept)
      .filter(id => !answered.has(id))
      .map(unfinishedToolResult)
  }
  if (owed.length > 0) accepted.push({ role: 'user', content: owed })
  return accepted
}

export const isThought = (block: ProviderBlock | undefined): boolean =>
  block?.type === 'thinking' || block?.type === 'redacted_thinking'

function isSendable(block: ProviderBlock): boolean {
  if (block.type === 'text') return /\S/.test(stringOf(block.text))
  if (block.type === 'thinking') return stringOf(block.signature) !== ''
  if (block.type === 'compaction') return block.content !== ''
  return Boolean(block.type)
}

function textOnlyWhenFailed(block: ProviderBlock): ProviderBlock {
  if (block.type !== 'tool_result' || !block.is_error || !Array.isArray(block.content)) return block
  return { ...block, content: listOf(block.content).filter(part => recordOf(part).type === 'text') }
}
