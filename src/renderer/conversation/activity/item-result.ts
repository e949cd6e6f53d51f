import type { ItemOf, ItemStatus, ThreadItem } from '../../../shared/daemon/thread-items.ts'
import { COPY } from '../../foundation/copy/index.ts'
import { formatCount, formatElapsed } from '../../foundation/format/index.ts'

const NOTABLE_DURATION_MS = 2000

const WEB_FAILURES = [
  ['url_not_in_prior_context', "Address wasn't in the conversation"],
  ['max_uses_exceeded', 'Search limit reached'],
  ['url_too_long', 'Address too long'],
] as const

/** A checkpoint has a `status` too, but it is the mission's. */
export const itemStatus = (item: ThreadItem): ItemStatus | undefined =>
  'status' in item && item.type !== 'missionCheckpoint' ? item.status : undefined

/** Whether the person has taken an edit back. */
export const isUndone = (item: ThreadItem): boolean =>
  item.type === 'fileChange' && item.undoStatus === 'undone'

export const isBusy = (status: string | undefined): boolean => status === 'running' || status === 'pending'

/** The short text at the end of a step row. `isAnswered`: the person has decided about an action that was put off. */
export function itemResult(item: ThreadItem, isAnswered = false): string | undefined {
  if (item.type === 'webResearch') return webResult(item)
  if ('decision' in item && item.decision === 'held')
    return isAnswered ? COPY.approvals.nothingRan : COPY.approvals.itemHeld
  if (isUndone(item)) return 'Undone'
  const news = newsOf(item)
  if (news) return news
  // A title such as "Made a deck" would read as a success.
  if (itemStatus(item) === 'failed') return 'Failed'
  const durationMs = ('durationMs' in item && item.durationMs) || 0
  return durationMs > NOTABLE_DURATION_MS ? formatElapsed(durationMs) : undefined
}

/** What an item's summary, which is written for the model, adds to its row. */
function newsOf(item: ThreadItem): string | undefined {
  const summary = 'resultSummary' in item ? item.resultSummary?.trim() : undefined
  switch (item.type) {
    case 'localToolCall':
      return summary?.endsWith('completed.') ? undefined : summary
    case 'fileChange':
    case 'artifactCreated':
      return item.status === 'completed' ? undefined : summary
    case 'commandExecution':
      return item.status === 'completed' && item.exitCode === 0 ? undefined : commandEnding(summary)
    default:
      return summary
  }
}

/** How a command ended: its summary goes on with all that it printed. */
export const commandEnding = (summary = ''): string | undefined => summary.split(/\nstd(?:out|err):\n/, 1)[0]

function webResult({ status, error, results }: ItemOf<'webResearch'>): string | undefined {
  if (status === 'failed') return WEB_FAILURES.find(([code]) => error?.includes(code))?.[1] ?? 'Failed'
  return status === 'completed' && results.length > 0 ? formatCount(results.length, 'source') : undefined
}
