/*
 * Puts the numbers and states of a mission into short phrases, joined by a middle dot when there
 * are several.
 */
import {
  isMissionTerminal,
  type MissionCheckpoint,
  type MissionSnapshot,
} from '../../../shared/tasks/missions.ts'
import { COPY } from '../../foundation/copy/index.ts'
import { formatCount, formatMicroUsd } from '../../foundation/format/index.ts'

const MINUTE_MS = 60_000

/**
 * Drops false, undefined and empty strings, so callers can write conditions in place and no stray
 * separator appears.
 */
export const joinFacts = (...facts: (string | false | undefined)[]): string =>
  facts.filter(Boolean).join(' · ')

export const isMissionFinished = (mission: MissionSnapshot | null | undefined): boolean =>
  mission ? isMissionTerminal(mission.state) : false

/**
 * Rounds down: 90 seconds read "1m" and 30 seconds "<1m", while zero and below read "0m".
 */
const formatMissionMinutes = (ms: number): string =>
  ms > 0 && ms < MINUTE_MS ? '<1m' : `${Math.max(0, Math.floor(ms / MINUTE_MS))}m`

/** "15 minutes", "1 hour", "1h 30m". */
export function formatMissionTimeChoice(ms: number): string {
  // Rounding to whole minutes comes before the split into hours, so the rest stays below 60.
  // 5,400,000 ms make 90 minutes, hence "1h 30m".
  const minutes = Math.round(ms / MINUTE_MS)
  if (minutes < 60) return `${minutes} minutes`
  const hours = Math.floor(minutes / 60)
  return minutes % 60 === 0 ? formatCount(hours, 'hour') : `${hours}h ${minutes % 60}m`
}

/** "$1.20 of $5.00 · 12m of 30m". The limits no longer matter once the mission has finished. */
export function formatMissionBudget(mission: MissionSnapshot): string {
  // Without a limit the whole fact is dropped, including what was used.
  function against(used: number, limit: number | null, format: (amount: number) => string) {
    if (limit === null) return undefined
    return isMissionFinished(mission) ? format(used) : `${format(used)} of ${format(limit)}`
  }
  return joinFacts(
    against(mission.spendMicroUsd, mission.spendCapMicroUsd, formatMicroUsd),
    against(mission.activeMs, mission.activeTimeLimitMs, formatMissionMinutes),
  )
}

export const formatCheckpointSummary = ({ status, accomplished, remaining }: MissionCheckpoint): string =>
  joinFacts(
    COPY.mission.checkpoint,
    status === 'needs_user' && COPY.mission.states.needs_you,
    accomplished.length > 0 && COPY.mission.checkpointDone(accomplished.length),
    remaining.length > 0 && COPY.mission.checkpointRemaining(remaining.length),
  )
