/*
 * Gathers what a turn has to show for itself and words it as one line. The items and the turn
 * record are first reduced to plain facts, and the file count, the test for showing a receipt and
 * the sentence all work from those facts. A finished mission takes over the sentence with its own
 * time and spend. The wording of unresolved work stands apart and needs no facts.
 */
import { stepOutcome } from '../../../shared/daemon/step-outcome.ts'
import type { ThreadItem } from '../../../shared/daemon/thread-items.ts'
import type { DisplayTurn } from '../../../shared/daemon/threads.ts'
import type { MissionSnapshot } from '../../../shared/tasks/missions.ts'
import { COPY } from '../../foundation/copy/index.ts'
import { formatElapsed, formatMicroUsd, truncateText } from '../../foundation/format/index.ts'
import { changedFiles } from '../activity/work-steps.ts'
import { isMissionFinished, joinFacts } from './mission-text.ts'

export interface ReceiptFacts {
  /** Absent until the turn has ended. */
  durationMs?: number
  filesCreated: number
  filesEdited: number
}

const UNRESOLVED_MAX_CHARS = 120

export function deriveReceiptFacts(items: readonly ThreadItem[], turn?: DisplayTurn): ReceiptFacts {
  // An artifact counts only once its step has completed, so a failed or running one adds nothing.
  const created = items.filter(item => item.type === 'artifactCreated' && stepOutcome(item) === 'completed')
  return {
    durationMs: turn?.completedAt === undefined ? undefined : turn.completedAt - turn.startedAt,
    filesCreated: created.length,
    filesEdited: changedFiles(items).length,
  }
}

export const fileCount = ({ filesCreated, filesEdited }: ReceiptFacts): number => filesCreated + filesEdited

/**
 * A duration alone earns no receipt: it takes a finished mission or at least one file.
 */
export const hasReceiptToShow = (facts: ReceiptFacts, mission: MissionSnapshot | null | undefined): boolean =>
  isMissionFinished(mission) || fileCount(facts) > 0

/** "4m 12s · $0.37 · 2 files". A finished mission reports its own time and spend, and how it fell short. */
export function receiptSentence(
  facts: ReceiptFacts,
  mission: MissionSnapshot | null,
  costMicroUsd: number | null,
  threadWorkedMs = 0,
): string {
  // With no files this is false, not a count of zero.
  const files = fileCount(facts) > 0 && COPY.receipt.files(fileCount(facts))
  if (mission && isMissionFinished(mission)) {
    const lead = mission.state !== 'completed' && endingOf(mission)
    const active = COPY.receipt.activeDuration(formatElapsed(mission.activeMs))
    return joinFacts(lead, active, formatMicroUsd(mission.spendMicroUsd), files)
  }
  // Zero worked time counts as not given and falls back to the turn's own duration, which is
  // undefined while the turn runs.
  const workedMs = threadWorkedMs > 0 ? threadWorkedMs : facts.durationMs
  return joinFacts(
    workedMs !== undefined && formatElapsed(workedMs),
    costMicroUsd !== null && formatMicroUsd(costMicroUsd),
    files,
  )
}

/** A Mission also runs out of time some hours after its start, however little it has worked. */
const endingOf = ({ state, activeMs, activeTimeLimitMs }: MissionSnapshot): string =>
  state === 'partial_time' && activeMs < (activeTimeLimitMs ?? Infinity)
    ? COPY.mission.pastDeadline
    : COPY.mission.states[state]

/** The first entry always shows, cut if need be; further ones only while the line stays short. */
export function formatUnresolved(remaining: readonly string[]): string | undefined {
  // Blank entries are dropped before counting, so they never add to the "more" figure.
  const [first, ...others] = remaining.map(entry => entry.trim()).filter(Boolean)
  if (first === undefined) return undefined
  let work = first
  let left = others.length
  for (const entry of others) {
    // The separator counts towards the limit. With entries of 100, 18 and 30 characters, the
    // second fits at exactly 120, the third would make 152, and the line ends in "+1 more". The
    // loop stops at the first misfit and tries no later, shorter entry.
    if (`${work}, ${entry}`.length > UNRESOLVED_MAX_CHARS) break
    work += `, ${entry}`
    left--
  }
  const shown = truncateText(work, UNRESOLVED_MAX_CHARS)
  return COPY.mission.unresolved(left > 0 ? `${shown} +${left} more` : shown)
}
