import type { MissionCheckpoint, MissionSnapshot } from '../../../shared/tasks/missions.ts'
import type { MissionRun } from '../../db/index.ts'
import type { ActiveClock } from './active-clock.ts'

/** What is known only in memory of a Mission that has not ended. */
export interface LiveMission {
  clock: ActiveClock
  segment?: OpenSegment
  /** Since the last segment began, a model request of the Mission or its children was refused for lack of budget. */
  spendRefused: boolean
  spendSincePublish: number
  /** The last segment ended in a breakdown, and not because the machine slept. */
  hadBreakdown?: boolean
}

/** The turn that runs on the Mission's own thread. */
export interface OpenSegment {
  threadId: string
  turnId: string
  startedAt: number
  activeAtStart: number
  spendAtStart: number
  /** The model's latest report in this turn. */
  checkpoint?: MissionCheckpoint
  /** That report needs the person only because a specialist does: once they have answered there, the Mission can go on. */
  asksForSpecialist?: boolean
}

/** What the interface is shown. A live clock can raise the stored work time, never lower it. */
export const missionSnapshot = (run: MissionRun, liveActiveMs = 0): MissionSnapshot => ({
  state: run.state,
  spendMicroUsd: run.spendMicroUsd,
  spendCapMicroUsd: run.spendCapMicroUsd,
  activeMs: Math.max(run.activeMs, liveActiveMs),
  activeTimeLimitMs: run.activeTimeLimitMs,
  segments: run.segments,
  lastCheckpoint: run.lastCheckpoint,
  endedAt: run.endedAt,
})
