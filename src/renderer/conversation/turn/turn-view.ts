import type { ItemOf, ThreadItem } from '../../../shared/daemon/thread-items.ts'
import type { DisplayTurn } from '../../../shared/daemon/threads.ts'
import { earlierAnswers, endsAnswer, turnAnswers } from '../../../shared/daemon/turn-answers.ts'
import { isBusy } from '../activity/item-result.ts'
import { waitsForPerson } from '../activity/live-status.ts'
import { isWorkItem, workStepsOf } from '../activity/work-steps.ts'

/** A turn's items, sorted by the place where each is shown. */
export interface TurnView {
  userMessage?: ItemOf<'userMessage'>
  /** What the person added while the turn ran, and the answers that they added it to. */
  dialogue: (ItemOf<'userMessage'> | ItemOf<'agentMessage'>)[]
  /** While the turn runs, what may turn out to be its answer. */
  answer?: ItemOf<'agentMessage'>
  /** What the person has added to this answer. It stays below, where they wrote it, until the next one begins. */
  additions: ItemOf<'userMessage'>[]
  steps: ThreadItem[]
  reasoning: ItemOf<'reasoning'>[]
  checkpoints: ItemOf<'missionCheckpoint'>[]
  isRunning: boolean
  /** Why it ended before it was done, if it did. */
  endedEarly?: 'failed' | 'interrupted'
  durationMs?: number
  /** How long the agent thought before it first acted. */
  thinkingMs?: number
  isUsingBrowser: boolean
}

const BROWSER_CHIP_LINGER_MS = 10_000
const BROWSER_COMMAND = /(?:^|[\s;&|(<`"'\\])browser(?:\s|$)/

export function deriveTurnView(
  items: readonly ThreadItem[],
  turn: DisplayTurn | undefined,
  now: number,
): TurnView {
  const isRunning = turn ? isBusy(turn.status) : items.length > 0
  const [userMessage, ...steering] = items
    .filter(item => item.type === 'userMessage')
    .filter(({ parts }) => parts.length > 0)
  const earlier = earlierAnswers(items)
  const others = items.filter(item => !earlier.some(answer => answer === item))
  const answer = answerOf(others, turn)
  const work = others.filter(item => item !== answer)
  const isAddition = (message: ThreadItem) =>
    answer !== undefined && items.indexOf(message) > items.indexOf(answer)
  const reasoning = work.filter(item => item.type === 'reasoning')

  return {
    userMessage,
    dialogue: [...earlier, ...steering.filter(message => !isAddition(message))].sort(
      (a, b) => items.indexOf(a) - items.indexOf(b),
    ),
    answer,
    additions: steering.filter(isAddition),
    steps: workStepsOf(work),
    reasoning,
    checkpoints: items.filter(item => item.type === 'missionCheckpoint'),
    isRunning,
    endedEarly: turn?.status === 'failed' || turn?.status === 'interrupted' ? turn.status : undefined,
    durationMs: durationOf(work, turn, now),
    thinkingMs: thinkingTime(work, reasoning),
    isUsingBrowser: isRunning && isUsingBrowser(work, now),
  }
}

/**
 * Only when a message has ended does the daemon know whether it was the final one. Until then the newest stands in the
 * answer's place, and there it stays if the turn is stopped. When a tool is called after it, it was a remark.
 */
function answerOf(items: readonly ThreadItem[], turn?: DisplayTurn): ItemOf<'agentMessage'> | undefined {
  const answer = [...turnAnswers(items)].at(-1)
  if (!answer || answer.phase === 'final' || turn?.status === 'completed') return answer
  return items.slice(items.indexOf(answer)).some(endsAnswer) ? undefined : answer
}

function durationOf(
  work: readonly ThreadItem[],
  turn: DisplayTurn | undefined,
  now: number,
): number | undefined {
  if (turn?.completedAt !== undefined) return turn.completedAt - turn.startedAt
  if (turn && isBusy(turn.status)) return now - turn.startedAt
  const times = work.map(({ createdAt }) => createdAt)
  return times.length > 0 ? Math.max(...times) - Math.min(...times) : undefined
}

function thinkingTime(work: readonly ThreadItem[], reasoning: ItemOf<'reasoning'>[]): number | undefined {
  const began = reasoning[0]?.createdAt
  if (began === undefined) return undefined
  const firstAction = work.find(item => isWorkItem(item) && item.createdAt >= began)
  const end = [firstAction, reasoning.at(-1)].find(item => item && item.createdAt > began)
  return end && end.createdAt - began
}

function isUsingBrowser(work: readonly ThreadItem[], now: number): boolean {
  const newest = work.findLast(isWorkItem)
  switch (newest?.type) {
    case 'dynamicToolCall':
      return newest.tool === 'browser'
    case 'browserTakeover':
      return waitsForPerson(newest)
    case 'commandExecution':
      return now - newest.createdAt <= BROWSER_CHIP_LINGER_MS && BROWSER_COMMAND.test(newest.command)
    default:
      return false
  }
}
