import { hash } from 'node:crypto'
import type { Rung } from '../../../shared/daemon/thread-items.ts'
import {
  decodeJsonColumn,
  jsonObjectSchema,
  knownEnum,
  optInt,
  optText,
  reqEnum,
  reqInt,
  reqText,
} from '../sqlite/columns.ts'
import type { Row } from '../sqlite/handle.ts'
import { canonicalJson } from './canonical-json.ts'

export const ACTORS = ['user', 'agent', 'system', 'remote'] as const
export type AuditActor = (typeof ACTORS)[number]

/** The kinds that the daemon may write. What only the main process may write is added in `KINDS`. */
export const AUDIT_KINDS = [
  'command',
  'file_change',
  'egress',
  'navigation',
  'credential_fill',
  'memory_commit',
  'connector_call',
  'mcp_call',
  'approval',
  'policy_change',
  'takeover',
  'runtime_verify',
  'purge',
] as const
const KINDS = [...AUDIT_KINDS, 'mission'] as const
export type AuditKind = (typeof KINDS)[number]

/** The decisions that the daemon may write. Those about held effects, in `DECISIONS`, are the main process's. */
export const AUDIT_DECISIONS = [
  'auto',
  'guardian_allow',
  'allow_once',
  'allow_session',
  'deny',
  'auto_deny',
  'refused',
] as const
const DECISIONS = [...AUDIT_DECISIONS, 'hold', 'consumed', 'declined', 'invalidated', 'cancelled'] as const
export type AuditDecision = (typeof DECISIONS)[number]

/** Stands before the very first row; the same in every build that reads the log. */
export const GENESIS_HASH = '0'.repeat(64)

/** What a row says. Together with its place in the chain, this is what its hash covers. */
export interface AuditEntry {
  at: number
  actor: AuditActor
  kind: AuditKind
  rung: Rung | null
  decision: AuditDecision | null
  threadId: string | null
  turnId: string | null
  /** What the row is about: a command, a path, "conversation:" and an id. */
  subject: string
  payload: Record<string, unknown>
}

export interface AuditRecord extends AuditEntry {
  /** Counts from 1, without gaps. */
  seq: number
  segment: number
  prevHash: string
  hash: string
}

/** Keeps the end of a sealed segment. It outlives the segment's rows. */
export interface AuditAnchor {
  segment: number
  firstSeq: number
  lastSeq: number
  lastHash: string
  sealedAt: number
  purgedAt: number | null
  /** Which retention rule purged the segment, and the first row that survived. */
  policyVersion: string | null
  retainedFirstSeq: number | null
}

export function auditRowHash(seq: number, segment: number, prevHash: string, entry: AuditEntry): string {
  const { at, actor, kind, rung, decision, threadId, turnId, subject, payload } = entry
  // The canonical JSON of the entry. Only the payload's members need sorting; sorting these too would take
  // half the time of verifying a log.
  const first = JSON.stringify({ actor, at, decision, kind })
  const last = JSON.stringify({ rung, subject, threadId, turnId })
  const text = `${first.slice(0, -1)},"payload":${canonicalJson(payload)},${last.slice(1)}`
  return hash('sha256', `${seq}|${segment}|${prevHash}|${text}`)
}

export const toAuditRecord = (row: Row): AuditRecord => ({
  seq: reqInt(row, 'seq'),
  segment: reqInt(row, 'segment'),
  ...toAuditEntry(row),
  prevHash: reqText(row, 'prev_hash'),
  hash: reqText(row, 'hash'),
})

export function toAuditEntry(row: Row): AuditEntry {
  const rung = optInt(row, 'rung')
  return {
    at: reqInt(row, 'at'),
    actor: reqEnum(row, 'actor', ACTORS),
    kind: reqEnum(row, 'kind', KINDS),
    rung: rung === null ? null : (Math.min(Math.max(rung, 0), 3) as Rung),
    decision: knownEnum(row, 'decision', DECISIONS),
    threadId: optText(row, 'thread_id'),
    turnId: optText(row, 'turn_id'),
    subject: reqText(row, 'subject'),
    payload: decodeJsonColumn(jsonObjectSchema, optText(row, 'payload'), {}),
  }
}

export const toAuditAnchor = (row: Row): AuditAnchor => ({
  segment: reqInt(row, 'segment'),
  firstSeq: reqInt(row, 'first_seq'),
  lastSeq: reqInt(row, 'last_seq'),
  lastHash: reqText(row, 'last_hash'),
  sealedAt: reqInt(row, 'sealed_at'),
  purgedAt: optInt(row, 'purged_at'),
  policyVersion: optText(row, 'policy_version'),
  retainedFirstSeq: optInt(row, 'retained_first_seq'),
})
