import { stepOutcome } from '../../../shared/daemon/step-outcome.ts'
import type { ItemOf, ThreadItem } from '../../../shared/daemon/thread-items.ts'
import { COPY } from '../../foundation/copy/index.ts'
import { formatCount, formatElapsed } from '../../foundation/format/index.ts'
import { outcomeWord } from './outcome-mark.tsx'

const NOTABLE_DURATION_MS = 2000

const WEB_FAILURES = [
  ['url_not_in_prior_context', "Address wasn't in the conversation"],
  ['max_uses_exceeded', 'Search limit reached'],
  ['url_too_long', 'Address too long'],
] as const

export const isBusy = (status: string | undefined): boolean => status === 'running' || status === 'pending'

/** The short text at the end of a step row. `isAnswered`: the person has decided about an action that was put off. */
export function itemResult(item: ThreadItem, isAnswered = false): string | undefined {
  if (item.type === 'webResearch') return webResult(item)
  const outcome = stepOutcome(item)
  if (outcome === 'held') return isAnswered ? COPY.approvals.nothingRan : COPY.approvals.itemHeld
  if (outcome === 'undone') return 'Undone'
  if (outcome && outcome !== 'completed') {
    // The summary is written for the model, but tells why a step went wrong. That of a stopped one says no more than so.
    const reason =
      outcome !== 'interrupted' && 'resultSummary' in item && commandEnding(item.resultSummary?.trim())
    // A title such as "Made a deck" would read as a success.
    return reason || (isBusy(outcome) ? undefined : outcomeWord(outcome))
  }
  const durationMs = ('durationMs' in item && item.durationMs) || 0
  return durationMs > NOTABLE_DURATION_MS ? formatElapsed(durationMs) : undefined
}

/** How a command ended: its summary goes on with all that it printed. */
export const commandEnding = (summary = ''): string | undefined => summary.split(/\nstd(?:out|err):\n/, 1)[0]

function webResult({ status, error, results }: ItemOf<'webResearch'>): string | undefined {
  if (status === 'failed') return WEB_FAILURES.find(([code]) => error?.includes(code))?.[1] ?? 'Failed'
  return status === 'completed' && results.length > 0 ? formatCount(results.length, 'source') : undefined
}
