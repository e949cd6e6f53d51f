export interface MissionLimits {
  spendCapMicroUsd: number | null
  activeTimeLimitMs: number | null
}

export const MISSION_STATES = [
  'running',
  'needs_you',
  'completed',
  'completed_warnings',
  'partial_time',
  'partial_spend',
  'failed',
  'stopped',
] as const
export type MissionState = (typeof MISSION_STATES)[number]

export const isMissionTerminal = (state: MissionState): boolean =>
  state !== 'running' && state !== 'needs_you'

export type CheckpointStatus = 'complete' | 'continue' | 'needs_user' | 'blocked'

/** The model's report at the end of a mission's segment. */
export interface MissionCheckpoint {
  status: CheckpointStatus
  accomplished: string[]
  remaining: string[]
  /** Paths, artifact names or action references that back the claims. */
  evidence: string[]
  question: string | null
}

export interface MissionSnapshot {
  state: MissionState
  spendMicroUsd: number
  spendCapMicroUsd: number | null
  activeMs: number
  activeTimeLimitMs: number | null
  segments: number
  lastCheckpoint: MissionCheckpoint | null
  endedAt: number | null
}
