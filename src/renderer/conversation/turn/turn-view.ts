import type { ItemOf, ThreadItem } from '../../../shared/daemon/thread-items.ts'
import type { DisplayTurn } from '../../../shared/daemon/threads.ts'
import { turnAnswers } from '../../../shared/daemon/turn-answers.ts'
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
  /** It failed or was stopped. */
  endedEarly: boolean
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
  const earlierAnswers = earlierAnswersIn(items)
  const others = items.filter(item => !earlierAnswers.some(answer => answer === item))
  const answer = answerOf(others, turn)
  const work = others.filter(item => item !== answer)
  const isAddition = (message: ThreadItem) =>
    answer !== undefined && items.indexOf(message) > items.indexOf(answer)
  const reasoning = work.filter(item => item.type === 'reasoning')

  return {
    userMessage,
    dialogue: [...earlierAnswers, ...steering.filter(message => !isAddition(message))].sort(
      (a, b) => items.indexOf(a) - items.indexOf(b),
    ),
    answer,
    additions: steering.filter(isAddition),
    steps: workStepsOf(work),
    reasoning,
    checkpoints: items.filter(item => item.type === 'missionCheckpoint'),
    isRunning,
    endedEarly: turn?.status === 'failed' || turn?.status === 'interrupted',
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
  const [answer] = turnAnswers(items)
  if (!answer || answer.phase === 'final' || turn?.status === 'completed') return answer
  return items.slice(items.indexOf(answer)).some(endsAnswer) ? undefined : answer
}

/**
 * The answers that the person added something to while the turn ran. The agent's next step, which begins with another
 * message, takes that up, and the turn ends with its answer; but the earlier one is still to be read.
 */
function earlierAnswersIn(items: readonly ThreadItem[]): ItemOf<'agentMessage'>[] {
  const answers: ItemOf<'agentMessage'>[] = []
  let newest: ItemOf<'agentMessage'> | undefined
  let wroteOn = false
  for (const item of items) {
    if (item.type === 'agentMessage') {
      if (newest && wroteOn) answers.push(newest)
      newest = item.text.trim() ? item : undefined
      wroteOn = false
    } else if (item.type === 'userMessage') wroteOn = true
    else if (endsAnswer(item)) newest = undefined
  }
  return answers
}

/** Models look things up in the middle of an answer, and note a fact or report a checkpoint together with it. */
function endsAnswer(item: ThreadItem): boolean {
  if (item.type === 'dynamicToolCall') return item.tool !== 'memory_commit'
  return isWorkItem(item) && item.type !== 'webResearch' && item.type !== 'missionCheckpoint'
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
