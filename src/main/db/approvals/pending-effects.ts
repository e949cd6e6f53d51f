import { now } from '../../../shared/identifiers.ts'
import type { PresentedApproval } from '../../../shared/tasks/approvals.ts'
import {
  decodeJsonColumn,
  encodeJsonColumn,
  optInt,
  optText,
  reqEnum,
  reqInt,
  reqText,
} from '../sqlite/columns.ts'
import type { DbHandle, Row, SqlValue } from '../sqlite/handle.ts'
import { fromStoredCard, HELD_KINDS, heldEffectPayloadSchema } from './held-approval.ts'

/** The most held effects that are shown again at once. */
const HELD_EFFECT_HYDRATE_LIMIT = 200

const STATES = ['held', 'consumed', 'declined', 'invalidated', 'cancelled'] as const
export type PendingEffectState = (typeof STATES)[number]

/** An action that waits for the person's answer, also across launches. It leaves "held" exactly once. */
export interface PendingEffect {
  /** The request id of its card. */
  id: string
  threadId: string
  turnId: string
  callId: string
  kind: PresentedApproval['kind']
  /** Binds the answer to this very action. */
  fingerprint: string
  presented: PresentedApproval
  createdAt: number
  expiresAt: number
  state: PendingEffectState
  resolvedAt: number | null
  resolutionReason: string | null
}

export type HeldEffectInput = Omit<PendingEffect, 'createdAt' | 'state' | 'resolvedAt' | 'resolutionReason'>

/** Holds an effect. One that is held already stays as it is. */
export function holdPendingEffect(db: DbHandle, input: HeldEffectInput, at = now()): PendingEffect {
  const payload = heldEffectPayloadSchema.parse({ v: 1, presented: { ...input.presented, held: true } })
  db.prepare(
    `INSERT INTO pending_effects
       (id, thread_id, turn_id, call_id, kind, fingerprint, presented_json, created_at, expires_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT (id) DO NOTHING`,
  ).run(
    input.id,
    input.threadId,
    input.turnId,
    input.callId,
    input.kind,
    input.fingerprint,
    encodeJsonColumn(payload),
    at,
    input.expiresAt,
  )
  const effect = getPendingEffect(db, input.id)
  if (!effect) throw new Error('The held action vanished immediately after it was saved.')
  return effect
}

/** @internal Exported for tests. */
export function getPendingEffect(db: DbHandle, id: string): PendingEffect | undefined {
  return db.all('SELECT * FROM pending_effects WHERE id = ?', id).flatMap(toEffectIfReadable)[0]
}

/** All held effects of a thread, or the newest ones of every task that is not archived; the oldest first. */
export function listHeldPendingEffects(
  db: DbHandle,
  { threadId, limit = HELD_EFFECT_HYDRATE_LIMIT }: { threadId?: string; limit?: number } = {},
): PendingEffect[] {
  const rows =
    threadId === undefined
      ? db
          .all(
            `SELECT * FROM pending_effects WHERE state = 'held' AND thread_id NOT IN (
               SELECT thread_id FROM conversation_members JOIN conversations ON conversations.id = conversation_id
               WHERE conversations.archived_at IS NOT NULL AND thread_id IS NOT NULL
             )
             ORDER BY created_at DESC, id DESC LIMIT ?`,
            limit,
          )
          .reverse()
      : db.all(
          "SELECT * FROM pending_effects WHERE state = 'held' AND thread_id = ? ORDER BY created_at, id",
          threadId,
        )
  return rows.flatMap(toEffectIfReadable)
}

/** The person approved it later. Undefined when it was answered, or ended, before. */
export const consumePendingEffect = (db: DbHandle, id: string, reason: string, at = now()) =>
  resolveOne(db, id, 'consumed', reason, at)

export const declinePendingEffect = (db: DbHandle, id: string, reason: string, at = now()) =>
  resolveOne(db, id, 'declined', reason, at)

/** The agent has asked for it anew. */
export const cancelPendingEffect = (db: DbHandle, id: string, reason: string, at = now()) =>
  resolveOne(db, id, 'cancelled', reason, at)

function resolveOne(
  db: DbHandle,
  id: string,
  state: 'consumed' | 'declined' | 'cancelled',
  reason: string,
  at: number,
): PendingEffect | undefined {
  // A card that cannot be read was never shown, so nobody has answered it.
  if (!getPendingEffect(db, id)) return undefined
  return settleHeld(db, 'id = ?', id, { state, reason, at })[0]
}

export const cancelThreadPendingEffects = (db: DbHandle, threadId: string, reason: string, at = now()) =>
  settleHeld(db, 'thread_id = ?', threadId, { state: 'cancelled', reason, at })

export const cancelTurnPendingEffects = (db: DbHandle, turnId: string, reason: string, at = now()) =>
  settleHeld(db, 'turn_id = ?', turnId, { state: 'cancelled', reason, at })

export const invalidateExpiredPendingEffects = (db: DbHandle, reason: string, at = now()) =>
  settleHeld(db, 'expires_at <= ?', at, { state: 'invalidated', reason, at })

/** Only what is still held changes, in one statement, so that no effect is ever settled twice. */
function settleHeld(
  db: DbHandle,
  where: string,
  value: SqlValue,
  { state, reason, at }: { state: PendingEffectState; reason: string; at: number },
): PendingEffect[] {
  return db
    .all(
      `UPDATE pending_effects SET state = ?, resolved_at = ?, resolution_reason = ?
       WHERE state = 'held' AND ${where} RETURNING *`,
      state,
      at,
      reason,
      value,
    )
    .flatMap(toEffectIfReadable)
    .sort((a, b) => a.createdAt - b.createdAt || (a.id < b.id ? -1 : 1))
}

/** One effect, or none when its card cannot be shown as it was. */
function toEffectIfReadable(row: Row): PendingEffect[] {
  const payload = decodeJsonColumn(heldEffectPayloadSchema, optText(row, 'presented_json'), null)
  if (!payload) return []
  return [
    {
      id: reqText(row, 'id'),
      threadId: reqText(row, 'thread_id'),
      turnId: reqText(row, 'turn_id'),
      callId: reqText(row, 'call_id'),
      kind: reqEnum(row, 'kind', HELD_KINDS),
      fingerprint: reqText(row, 'fingerprint'),
      presented: fromStoredCard(payload),
      createdAt: reqInt(row, 'created_at'),
      expiresAt: reqInt(row, 'expires_at'),
      state: reqEnum(row, 'state', STATES),
      resolvedAt: optInt(row, 'resolved_at'),
      resolutionReason: optText(row, 'resolution_reason'),
    },
  ]
}
