import type { MissionLimits } from '../../../shared/missions.ts'

const MIN_WALL_ALLOWANCE_MS = 4 * 60 * 60 * 1000
const WALL_TIME_PER_WORK_TIME = 6

/** The limits of a new task; null when it has none and so is no Mission. */
export function missionLimits(input: MissionLimits | undefined): MissionLimits | null {
  const spendCapMicroUsd = limit(input?.spendCapMicroUsd)
  const activeTimeLimitMs = limit(input?.activeTimeLimitMs)
  return spendCapMicroUsd === null && activeTimeLimitMs === null
    ? null
    : { spendCapMicroUsd, activeTimeLimitMs }
}

const limit = (value: number | null | undefined): number | null =>
  value && value > 0 && Number.isFinite(value) ? Math.trunc(value) : null

/** How long a Mission may last by the wall clock, sleep and waits included. */
export const missionWallDeadlineMs = (activeTimeLimitMs: number | null): number =>
  Math.max(MIN_WALL_ALLOWANCE_MS, WALL_TIME_PER_WORK_TIME * (activeTimeLimitMs ?? 0))
