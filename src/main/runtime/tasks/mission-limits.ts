import { steadyNow } from '../../../node/steady-time.ts'
import type { MissionLimits } from '../../../shared/tasks/missions.ts'
import { createMissionRun, type DbHandle } from '../../db/index.ts'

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

/** Makes a stored task a Mission. Its deadline by the wall clock, which counts sleep and waits too, is fixed here. */
export function beginMission(db: DbHandle, conversationId: string, limits: MissionLimits): void {
  const at = steadyNow()
  const wallDeadlineAt = at + missionWallDeadlineMs(limits.activeTimeLimitMs)
  createMissionRun(db, { conversationId, limits, wallDeadlineAt }, at)
}

const missionWallDeadlineMs = (activeTimeLimitMs: number | null): number =>
  Math.max(MIN_WALL_ALLOWANCE_MS, WALL_TIME_PER_WORK_TIME * (activeTimeLimitMs ?? 0))
