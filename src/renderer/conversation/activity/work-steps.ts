import type { ItemOf, ThreadItem } from '../../../shared/daemon/thread-items.ts'
import { formatElapsed } from '../../foundation/format/index.ts'
import { describeItem } from './describe-item.ts'

/** Groups of steps, each led by the commentary that announced it, if there was any. */
export type WorkSteps = readonly (readonly ThreadItem[])[]

export const isWorkItem = ({ type }: ThreadItem): boolean =>
  type !== 'reasoning' && type !== 'userMessage' && type !== 'agentMessage'

/** Work that follows a commentary without text is not listed, up to the next one that has some. */
export function buildWorkSteps(items: readonly ThreadItem[]): WorkSteps {
  const groups: ThreadItem[][] = [[]]
  let suppressed = false
  for (const item of items) {
    if (item.type === 'agentMessage' && item.phase !== 'final') {
      suppressed = !item.text.trim()
      if (!suppressed) groups.push([item])
    } else if (!suppressed && isStep(item)) {
      groups.at(-1)?.push(item)
    }
  }
  return groups.filter(group => group.length > 0)
}

const isStep = (item: ThreadItem): boolean =>
  item.type === 'fileChange' ? item.paths.length > 0 : isWorkItem(item) && item.type !== 'missionCheckpoint'

/**
 * The commentary that the model is still writing; its answer, too, is one until it ends. The provider's own web
 * research happens in the middle of a message, while any other step begins only after the message is complete.
 */
export function growingCommentary(steps: readonly ThreadItem[]): ThreadItem | undefined {
  const newest = steps.findLast(({ type }) => type !== 'webResearch')
  return newest?.type === 'agentMessage' ? newest : undefined
}

/** The thoughts that say something and the steps, in time order; of two at the same time the thought is first. */
export const mergeProcessEntries = (
  reasoning: readonly ItemOf<'reasoning'>[],
  groups: WorkSteps,
): ThreadItem[] =>
  [...reasoning.filter(({ summary }) => summary.trim()), ...groups.flat()].sort(
    (a, b) => a.createdAt - b.createdAt,
  )

export const thinkingLabel = (thinkingMs = 0): string =>
  thinkingMs > 0 ? `Thought for ${formatElapsed(thinkingMs)}` : 'Thought about this'

const COUNTED_AS = {
  search: ['search', 'searches'],
  fetch: ['page read', 'pages read'],
  fileChange: ['file changed', 'files changed'],
  commandExecution: ['command', 'commands'],
  artifactCreated: ['document', 'documents'],
  result: ['specialist completed', 'specialists completed'],
  failed: ['specialist failed', 'specialists failed'],
  stopped: ['specialist stopped', 'specialists stopped'],
  waiting: ['specialist waiting for you', 'specialists waiting for you'],
  spawn: ['specialist working', 'specialists working'],
  other: ['step', 'steps'],
}

/** "2 searches, 1 page read, 3 files changed"; with nothing to count, how the turn ended. */
export function summarizeGroups(groups: WorkSteps, endedEarly = false): string {
  const rows = groups.flat().filter(describeItem)
  const kinds = [
    ...rows.filter(({ type }) => type !== 'subAgentActivity').map(kindOf),
    ...specialistStates(rows.filter(item => item.type === 'subAgentActivity')),
  ]
  const parts = Object.entries(COUNTED_AS).flatMap(([kind, [one, several]]) => {
    const count = kinds.filter(counted => counted === kind).length
    return count > 0 ? `${count} ${count === 1 ? one : several}` : []
  })
  return parts.join(', ') || (endedEarly ? 'Stopped' : 'Done')
}

function kindOf(item: ThreadItem): string {
  if (item.type === 'webResearch') return item.tool
  return item.type in COUNTED_AS ? item.type : 'other'
}

/** The latest news of each specialist, however often it was heard of. */
function specialistStates(activities: ItemOf<'subAgentActivity'>[]): string[] {
  const states = new Map<string, string>()
  for (const { id, kind, taskId, agentName } of activities)
    if (kind !== 'message') states.set(taskId || agentName || id, kind)
  return [...states.values()]
}
