import { mayHaveRun, stepOutcome } from '../../../shared/daemon/step-outcome.ts'
import type { ItemOf, ThreadItem } from '../../../shared/daemon/thread-items.ts'
import { formatElapsed } from '../../foundation/format/index.ts'
import { describeItem } from './describe-item.ts'
import { outcomeWord } from './outcome-mark.tsx'

export const isWorkItem = ({ type }: ThreadItem): boolean =>
  type !== 'reasoning' && type !== 'userMessage' && type !== 'agentMessage'

/** What the agent did and what it said in between, in time order. */
export const workStepsOf = (items: readonly ThreadItem[]): ThreadItem[] =>
  items.filter(item => {
    if (item.type === 'agentMessage') return item.text.trim() !== ''
    if (item.type === 'fileChange') return item.paths.length > 0
    return isWorkItem(item) && item.type !== 'missionCheckpoint'
  })

/** The thoughts that say something and the steps, in time order; of two at the same time the thought is first. */
export const mergeProcessEntries = (
  reasoning: readonly ItemOf<'reasoning'>[],
  steps: readonly ThreadItem[],
): ThreadItem[] =>
  [...reasoning.filter(({ summary }) => summary.trim()), ...steps].sort((a, b) => a.createdAt - b.createdAt)

export const thinkingLabel = (thinkingMs = 0): string =>
  thinkingMs > 0 ? `Thought for ${formatElapsed(thinkingMs)}` : 'Thought about this'

/** What the line of a finished turn says; the first part stands out. */
export function finishedLine(turn: {
  steps: readonly ThreadItem[]
  hasThoughts: boolean
  thinkingMs?: number
  durationMs?: number
  endedEarly?: 'failed' | 'interrupted'
}): [lead: string, rest?: string] {
  const { steps, hasThoughts, thinkingMs, durationMs = 0, endedEarly } = turn
  if (steps.length === 0 && hasThoughts) return [thinkingLabel(thinkingMs)]
  const summary = summarizeSteps(steps) || (endedEarly && outcomeWord(endedEarly))
  if (durationMs <= 0) return [summary ?? 'Done']
  const worked = `Worked for ${formatElapsed(durationMs)}`
  return summary ? [worked, summary] : [worked]
}

const COUNTED_AS = {
  search: ['search', 'searches'],
  fetch: ['page read', 'pages read'],
  fileChanged: ['file changed', 'files changed'],
  commandExecution: ['command', 'commands'],
  artifactCreated: ['document', 'documents'],
  result: ['specialist completed', 'specialists completed'],
  failed: ['specialist failed', 'specialists failed'],
  stopped: ['specialist stopped', 'specialists stopped'],
  // The line stays as it is while these go on, so it tells only what was so during the turn.
  waiting: ['specialist needed you', 'specialists needed you'],
  spawn: ['specialist started', 'specialists started'],
  other: ['step', 'steps'],
}

/** "2 searches, 1 page read, 3 files changed". */
function summarizeSteps(steps: readonly ThreadItem[]): string {
  const rows = steps.filter(describeItem)
  const single = rows.filter(item => item.type !== 'subAgentActivity' && !isAppliedEdit(item))
  const kinds = [
    ...single.map(kindOf),
    ...changedFiles(rows).map(() => 'fileChanged'),
    ...specialistStates(rows.filter(item => item.type === 'subAgentActivity')),
  ]
  const parts = Object.entries(COUNTED_AS).flatMap(([kind, [one, several]]) => {
    const count = kinds.filter(counted => counted === kind).length
    return count > 0 ? `${count} ${count === 1 ? one : several}` : []
  })
  return parts.join(', ')
}

const isAppliedEdit = (item: ThreadItem): item is ItemOf<'fileChange'> =>
  item.type === 'fileChange' && stepOutcome(item) === 'completed'

/** The files whose edits stand, each once, however many edits there were and however many files each of them changed. */
export const changedFiles = (items: readonly ThreadItem[]): string[] => [
  ...new Set(items.filter(isAppliedEdit).flatMap(({ paths }) => paths)),
]

function kindOf(item: ThreadItem): string {
  const kind = item.type === 'webResearch' ? item.tool : item.type
  // A command that failed has still run, but a page or a file that failed is none.
  const counts = item.type === 'commandExecution' ? mayHaveRun(item) : stepOutcome(item) === 'completed'
  return counts && kind in COUNTED_AS ? kind : 'other'
}

/** The latest news of each specialist, however often it was heard of. */
function specialistStates(activities: ItemOf<'subAgentActivity'>[]): string[] {
  const states = new Map<string, string>()
  for (const { id, kind, taskId, agentName } of activities)
    if (kind !== 'message') states.set(taskId || agentName || id, kind)
  return [...states.values()]
}
