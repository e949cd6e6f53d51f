import * as z from 'zod'
import { now, uuidv7 } from '../../shared/identifiers.ts'
import {
  MISSION_STATES,
  type MissionCheckpoint,
  type MissionLimits,
  type MissionState,
} from '../../shared/tasks/missions.ts'
import {
  decodeJsonColumn,
  encodeJsonColumn,
  optInt,
  optText,
  reqEnum,
  reqInt,
  reqText,
  stringArraySchema,
} from './sqlite/columns.ts'
import { type DbHandle, type Row, transaction } from './sqlite/handle.ts'
import { insertRow, updateRow } from './sqlite/write-row.ts'
import { ancestorsOf } from './tasks/conversations.ts'

const MAX_ANCESTOR_WALK = 32

/** A task that was handed over with limits. Its child tasks share the limits. */
export interface MissionRun extends MissionLimits {
  id: string
  conversationId: string
  state: MissionState
  /** The work time as of the last segment's end. */
  activeMs: number
  spendMicroUsd: number
  segments: number
  wallStartedAt: number
  wallDeadlineAt: number
  endedAt: number | null
  /** Why it ended, or why it waits for the person. */
  endedReason: string | null
  lastCheckpoint: MissionCheckpoint | null
}

/** One turn of a Mission. It keeps its own checkpoint, so that the way the work went can be told later. */
export interface MissionSegment {
  id: string
  runId: string
  threadId: string
  turnId: string
  startedAt: number
  endedAt: number | null
  activeMs: number
  spendMicroUsd: number
  checkpoint: MissionCheckpoint | null
}

const checkpointSchema = z.object({
  status: z.enum(['complete', 'continue', 'needs_user', 'blocked']),
  accomplished: stringArraySchema,
  remaining: stringArraySchema,
  evidence: stringArraySchema,
  question: z.string().nullable(),
})

export function createMissionRun(
  db: DbHandle,
  input: { conversationId: string; limits: MissionLimits; wallDeadlineAt: number },
  at = now(),
): MissionRun {
  const id = uuidv7(at)
  insertRow(db, 'mission_runs', {
    id,
    conversation_id: input.conversationId,
    spend_cap_micro_usd: input.limits.spendCapMicroUsd,
    active_time_limit_ms: input.limits.activeTimeLimitMs,
    wall_started_at: at,
    wall_deadline_at: input.wallDeadlineAt,
  })
  const run = getMissionRun(db, id)
  if (!run) throw new Error('The Mission vanished immediately after it was created.')
  return run
}

export function getMissionRun(db: DbHandle, id: string): MissionRun | undefined {
  const row = db.prepare('SELECT * FROM mission_runs WHERE id = ?').get(id)
  return row && toMissionRun(row)
}

/** The run of exactly this task. */
export function missionRunForConversation(db: DbHandle, conversationId: string): MissionRun | undefined {
  const row = db.prepare('SELECT * FROM mission_runs WHERE conversation_id = ?').get(conversationId)
  return row && toMissionRun(row)
}

/** The run that a task's spending and time count against: its own, or that of the nearest task above it. */
export function missionRootRun(db: DbHandle, conversationId: string): MissionRun | undefined {
  for (const id of [conversationId, ...ancestorsOf(db, conversationId)].slice(0, MAX_ANCESTOR_WALK)) {
    const run = missionRunForConversation(db, id)
    if (run) return run
  }
  return undefined
}

/** The soonest deadline first. */
export const listLiveMissionRuns = (db: DbHandle): MissionRun[] =>
  db
    .all(`SELECT * FROM mission_runs WHERE state IN ('running', 'needs_you') ORDER BY wall_deadline_at, id`)
    .map(toMissionRun)

/** What `changes` leaves out stays as it is; null clears it. */
export function setMissionState(
  db: DbHandle,
  id: string,
  state: MissionState,
  changes: Partial<Pick<MissionRun, 'endedAt' | 'endedReason' | 'lastCheckpoint'>> = {},
): MissionRun | undefined {
  const { endedAt, endedReason, lastCheckpoint } = changes
  updateRow(db, 'mission_runs', id, {
    state,
    ended_at: endedAt,
    ended_reason: endedReason,
    last_checkpoint_json: lastCheckpoint && encodeJsonColumn(lastCheckpoint),
  })
  return getMissionRun(db, id)
}

/** Counts also after the Mission has ended: a late answer was paid for all the same. */
export function addMissionSpend(db: DbHandle, id: string, microUsd: number): void {
  if (!(microUsd > 0)) return
  db.prepare('UPDATE mission_runs SET spend_micro_usd = spend_micro_usd + ? WHERE id = ?').run(
    Math.ceil(microUsd),
    id,
  )
}

export const setMissionActiveMs = (db: DbHandle, id: string, activeMs: number): void =>
  updateRow(db, 'mission_runs', id, { active_ms: wholeAmount(activeMs) })

/** Stores a segment, counts it, and makes its checkpoint the run's last. */
export function recordMissionSegment(db: DbHandle, segment: Omit<MissionSegment, 'id'>): MissionSegment {
  const id = uuidv7(segment.endedAt ?? now())
  const checkpoint = segment.checkpoint && encodeJsonColumn(segment.checkpoint)
  return transaction(db, () => {
    insertRow(db, 'mission_segments', {
      id,
      run_id: segment.runId,
      thread_id: segment.threadId,
      turn_id: segment.turnId,
      started_at: segment.startedAt,
      ended_at: segment.endedAt,
      active_ms: wholeAmount(segment.activeMs),
      spend_micro_usd: wholeAmount(segment.spendMicroUsd),
      checkpoint_json: checkpoint,
    })
    db.prepare(
      `UPDATE mission_runs SET segments = segments + 1, last_checkpoint_json = coalesce(?, last_checkpoint_json)
       WHERE id = ?`,
    ).run(checkpoint, segment.runId)
    const row = db.prepare('SELECT * FROM mission_segments WHERE id = ?').get(id)
    if (!row) throw new Error('The Mission segment vanished immediately after it was saved.')
    return toMissionSegment(row)
  })
}

const wholeAmount = (amount: number): number => Math.max(Math.trunc(amount), 0)

const toMissionRun = (row: Row): MissionRun => ({
  id: reqText(row, 'id'),
  conversationId: reqText(row, 'conversation_id'),
  state: reqEnum(row, 'state', MISSION_STATES),
  spendCapMicroUsd: optInt(row, 'spend_cap_micro_usd'),
  activeTimeLimitMs: optInt(row, 'active_time_limit_ms'),
  activeMs: reqInt(row, 'active_ms'),
  spendMicroUsd: reqInt(row, 'spend_micro_usd'),
  segments: reqInt(row, 'segments'),
  wallStartedAt: reqInt(row, 'wall_started_at'),
  wallDeadlineAt: reqInt(row, 'wall_deadline_at'),
  endedAt: optInt(row, 'ended_at'),
  endedReason: optText(row, 'ended_reason'),
  lastCheckpoint: decodeJsonColumn(checkpointSchema, optText(row, 'last_checkpoint_json'), null),
})

const toMissionSegment = (row: Row): MissionSegment => ({
  id: reqText(row, 'id'),
  runId: reqText(row, 'run_id'),
  threadId: reqText(row, 'thread_id'),
  turnId: reqText(row, 'turn_id'),
  startedAt: reqInt(row, 'started_at'),
  endedAt: optInt(row, 'ended_at'),
  activeMs: reqInt(row, 'active_ms'),
  spendMicroUsd: reqInt(row, 'spend_micro_usd'),
  checkpoint: decodeJsonColumn(checkpointSchema, optText(row, 'checkpoint_json'), null),
})
