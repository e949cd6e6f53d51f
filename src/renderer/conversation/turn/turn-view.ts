import type { ItemOf, ThreadItem } from '../../../shared/daemon/thread-items.ts'
import type { DisplayTurn } from '../../../shared/daemon/threads.ts'
import { isBusy } from '../activity/item-result.ts'
import { liveStatusFor, waitsForPerson } from '../activity/live-status.ts'
import { buildWorkSteps, isWorkItem, type WorkSteps } from '../activity/work-steps.ts'

/** A turn's items, sorted by the place where each is shown. */
export interface TurnView {
  userMessage?: ItemOf<'userMessage'>
  /** What the person added while the turn ran. */
  steeringMessages: ItemOf<'userMessage'>[]
  finalResponse?: ItemOf<'agentMessage'>
  workSteps: WorkSteps
  reasoning: ItemOf<'reasoning'>[]
  checkpoints: ItemOf<'missionCheckpoint'>[]
  isRunning: boolean
  /** It failed or was stopped. */
  endedEarly: boolean
  durationMs?: number
  /** How long the agent thought before it first acted. */
  thinkingMs?: number
  isUsingBrowser: boolean
  /** Only while it runs without an answer. */
  liveStatus?: string
}

const BROWSER_CHIP_LINGER_MS = 10_000
const BROWSER_COMMAND = /(?:^|[\s;&|(<`"'\\])browser(?:\s|$)/

export function deriveTurnView(
  items: readonly ThreadItem[],
  turn: DisplayTurn | undefined,
  now: number,
): TurnView {
  const isRunning = turn ? isBusy(turn.status) : items.length > 0
  const [userMessage, ...steeringMessages] = items
    .filter(item => item.type === 'userMessage')
    .filter(({ parts }) => parts.length > 0)
  const finalResponse = answerOf(items)
  const work = finalResponse ? items.slice(0, items.indexOf(finalResponse)) : items
  const reasoning = work.filter(item => item.type === 'reasoning')

  return {
    userMessage,
    steeringMessages,
    finalResponse,
    workSteps: buildWorkSteps(work),
    reasoning,
    checkpoints: items.filter(item => item.type === 'missionCheckpoint'),
    isRunning,
    endedEarly: turn?.status === 'failed' || turn?.status === 'interrupted',
    durationMs: durationOf(work, turn, now),
    thinkingMs: thinkingTime(work, reasoning),
    isUsingBrowser: isRunning && isUsingBrowser(work, now),
    liveStatus: isRunning && !finalResponse ? liveStatusFor(work) : undefined,
  }
}

/** The last final message with text: in a timeline made from stored messages, the commentary before it reads "final" too. */
function answerOf(items: readonly ThreadItem[]): ItemOf<'agentMessage'> | undefined {
  const finals = items.filter(item => item.type === 'agentMessage').filter(({ phase }) => phase === 'final')
  return finals.findLast(({ text }) => text.trim()) ?? finals[0]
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
