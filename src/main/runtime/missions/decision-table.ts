import type { MissionCheckpoint, MissionState } from '../../../shared/tasks/missions.ts'
import type { MissionRun } from '../../db/index.ts'
import type { TurnEnding } from './turn-ending.ts'

const MISSION_MAX_SEGMENTS = 60

/** What is known at the end of a segment. */
export interface DecisionContext extends TurnEnding {
  checkpoint: MissionCheckpoint
  /** Whether the model wrote the checkpoint itself. */
  reported: boolean
  /** A model request was refused for lack of budget. */
  spendRefused: boolean
  /** The person has archived the task, and has yet to go on with it. */
  isResting: boolean
  /** An action of the Mission or of its children is held until the person answers. */
  heldPending: boolean
  /** False once the person has answered, whatever the time: that gives a Mission of any age one more segment. */
  isPastDeadline?: boolean
}

/** The state that the Mission goes into; "running" means one more segment. */
export interface Decision {
  state: MissionState
  reason: string | null
}

export const STOPPED: Decision = { state: 'stopped', reason: 'stopped' }
export const PAST_DEADLINE: Decision = { state: 'partial_time', reason: 'wall clock' }
export const WAITING: Decision = { state: 'needs_you', reason: 'waiting on you' }
const BLOCKED: Decision = { state: 'needs_you', reason: 'blocked' }
const OUT_OF_BUDGET: Decision = { state: 'partial_spend', reason: 'spend limit' }

/** The first rule that applies decides. The limits come last: work that is complete is never called partial. */
export function decide(run: MissionRun, context: DecisionContext): Decision {
  const { outcome, checkpoint } = context
  if (context.isResting) return WAITING
  // Archiving has it wait already, even if the person has gone on there since.
  if (outcome === 'interrupted') return run.state === 'needs_you' ? WAITING : STOPPED
  if (context.heldPending) return WAITING
  if (outcome === 'failed') return afterFailure(context)
  switch (checkpoint.status) {
    case 'complete':
      return { state: checkpoint.remaining.length > 0 ? 'completed_warnings' : 'completed', reason: null }
    case 'needs_user':
      return WAITING
    case 'blocked':
      return BLOCKED
    case 'continue':
      return reachedLimit(run, context) ?? { state: 'running', reason: null }
  }
}

/** A failed segment is never tried again. One that sleep or a breakdown has cut short does not get here. */
function afterFailure({ spendRefused, reported, checkpoint, error }: DecisionContext): Decision {
  if (spendRefused) return OUT_OF_BUDGET
  if (reported && (checkpoint.status === 'blocked' || checkpoint.status === 'needs_user')) return BLOCKED
  return { state: 'failed', reason: error ?? 'the turn failed' }
}

function reachedLimit(
  run: MissionRun,
  { spendRefused, isPastDeadline }: DecisionContext,
): Decision | undefined {
  if (run.activeMs >= (run.activeTimeLimitMs ?? Infinity))
    return { state: 'partial_time', reason: 'active time limit' }
  if (spendRefused || run.spendMicroUsd >= (run.spendCapMicroUsd ?? Infinity)) return OUT_OF_BUDGET
  if (isPastDeadline) return PAST_DEADLINE
  if (run.segments >= MISSION_MAX_SEGMENTS)
    return { state: 'failed', reason: `the Mission ran ${MISSION_MAX_SEGMENTS} segments without finishing` }
  return undefined
}
