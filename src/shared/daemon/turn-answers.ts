import type { AgentMessageItem, ThreadItem } from './thread-items.ts'

/**
 * The messages that answer the person. In each turn that is the last final one with text. A model may also say all in
 * the same breath as its last tool call, and then end with an empty message. The last that it said is the answer then.
 */
export function turnAnswers(items: Iterable<ThreadItem>): ReadonlySet<AgentMessageItem> {
  const all = [...items]
  const last = new Map<string, AgentMessageItem>()
  for (const item of all) {
    if (item.type !== 'agentMessage' || !item.text.trim()) continue
    if (item.phase === 'final' || last.get(item.turnId)?.phase !== 'final') last.set(item.turnId, item)
  }
  return new Set([...earlierAnswers(all), ...last.values()])
}

/**
 * The answers that the person added something to while the turn ran. The agent's next step, which begins with another
 * message, takes that up, and the turn ends with its answer; but the earlier one is still to be read.
 */
export function earlierAnswers(items: readonly ThreadItem[]): AgentMessageItem[] {
  const answers: AgentMessageItem[] = []
  let newest: AgentMessageItem | undefined
  let isAddedTo = false
  for (const item of items) {
    if (item.type === 'agentMessage') {
      if (newest?.turnId === item.turnId && isAddedTo) answers.push(newest)
      newest = item.text.trim() ? item : undefined
      isAddedTo = false
    } else if (item.type === 'userMessage') isAddedTo = true
    else if (endsAnswer(item)) newest = undefined
  }
  return answers
}

/**
 * Whether the message before this item was only a remark. Models look things up in the middle of an answer, and note a
 * fact or report a checkpoint together with it.
 */
export function endsAnswer(item: ThreadItem): boolean {
  switch (item.type) {
    case 'userMessage':
    case 'agentMessage':
    case 'reasoning':
    case 'webResearch':
    case 'missionCheckpoint':
      return false
    case 'dynamicToolCall':
      return item.tool !== 'memory_commit'
    default:
      return true
  }
}
