/// <reference lib="es2024.string" />
import { now } from '../../../shared/identifiers.ts'
import { encodeJsonColumn, reqInt, reqText } from '../sqlite/columns.ts'
import { type DbHandle, transaction } from '../sqlite/handle.ts'
import { insertRow } from '../sqlite/write-row.ts'
import {
  type AuditAnchor,
  type AuditEntry,
  type AuditRecord,
  auditRowHash,
  GENESIS_HASH,
  toAuditAnchor,
  toAuditEntry,
} from './audit-record.ts'

/** @internal Exported for tests. */
export const AUDIT_SEGMENT_SIZE = 10_000

export type AuditInput = Pick<AuditEntry, 'actor' | 'kind' | 'subject'> & Partial<AuditEntry>

export interface AuditAppend {
  record: AuditRecord
  /** The segment that this row closed, if it opened the next one. */
  sealed: AuditAnchor | null
}

interface ChainTip {
  seq: number
  segment: number
  hash: string
}

/** Adds one row to the chain, in a transaction of its own. */
export function appendAudit(db: DbHandle, input: AuditInput): AuditAppend {
  const columns = {
    at: input.at ?? now(),
    actor: input.actor,
    kind: input.kind,
    rung: input.rung ?? null,
    decision: input.decision ?? null,
    // SQLite would replace a lone surrogate, and the stored row would no longer match its hash.
    thread_id: input.threadId?.toWellFormed() ?? null,
    turn_id: input.turnId?.toWellFormed() ?? null,
    subject: input.subject.toWellFormed(),
    payload: encodeJsonColumn(input.payload ?? {}),
  }
  // Hash the row as it will be read back, not the caller's input: any difference would break verification.
  const entry = toAuditEntry(columns)
  return transaction(db, () => {
    const tip = chainTip(db)
    const seq = tip.seq + 1
    const segment = Math.floor((seq - 1) / AUDIT_SEGMENT_SIZE)
    const sealed = segment > tip.segment && tip.seq > 0 ? sealSegment(db, tip.segment, entry.at) : null
    const hash = auditRowHash(seq, segment, tip.hash, entry)
    insertRow(db, 'audit_log', { seq, segment, ...columns, prev_hash: tip.hash, hash })
    return { record: { seq, segment, ...entry, prevHash: tip.hash, hash }, sealed }
  })
}

/** Where the next row goes on: after a purge of every row, at the newest anchor. */
function chainTip(db: DbHandle): ChainTip {
  const end =
    db.prepare('SELECT seq, segment, hash FROM audit_log ORDER BY seq DESC LIMIT 1').get() ??
    db
      .prepare(
        'SELECT last_seq AS seq, segment, last_hash AS hash FROM audit_anchors ORDER BY segment DESC LIMIT 1',
      )
      .get()
  if (!end) return { seq: 0, segment: 0, hash: GENESIS_HASH }
  return { seq: reqInt(end, 'seq'), segment: reqInt(end, 'segment'), hash: reqText(end, 'hash') }
}

/** Anchors the end of a segment, within the caller's transaction. Null for a segment without rows. */
function sealSegment(db: DbHandle, segment: number, at: number): AuditAnchor | null {
  // No index leads to a segment, so its first row is looked for among those just before its last.
  db.prepare(
    `INSERT INTO audit_anchors (segment, first_seq, last_seq, last_hash, sealed_at)
     SELECT segment, (SELECT min(seq) FROM audit_log WHERE segment = last.segment AND seq > last.seq - ?), seq, hash, ?
     FROM audit_log AS last WHERE segment = ? ORDER BY seq DESC LIMIT 1
     ON CONFLICT (segment) DO NOTHING`,
  ).run(AUDIT_SEGMENT_SIZE, at, segment)
  const anchor = db.prepare('SELECT * FROM audit_anchors WHERE segment = ?').get(segment)
  return anchor ? toAuditAnchor(anchor) : null
}

/** Deletes the rows of a sealed segment, the only way in which rows leave the log, and returns their number. */
export function purgeSegment(db: DbHandle, segment: number, at: number): number {
  const anchor = db.prepare('SELECT * FROM audit_anchors WHERE segment = ?').get(segment)
  if (!anchor) throw new Error(`audit: refusing to purge unsealed segment ${segment}`)
  const allowDeleting = db.prepare("UPDATE audit_control SET value = ? WHERE key = 'purge_active'")
  return transaction(db, () => {
    allowDeleting.run(1)
    // No index leads to a segment, so it is found by its first and last row.
    const { firstSeq, lastSeq } = toAuditAnchor(anchor)
    const { changes } = db
      .prepare('DELETE FROM audit_log WHERE seq BETWEEN ? AND ? AND segment = ?')
      .run(firstSeq, lastSeq, segment)
    db.prepare('UPDATE audit_anchors SET purged_at = ? WHERE segment = ?').run(at, segment)
    allowDeleting.run(0)
    return changes
  })
}

/** Notes on a purged segment's anchor which rule purged it and where the log now begins. */
export function stampRetentionCheckpoint(
  db: DbHandle,
  segment: number,
  checkpoint: { policyVersion: string; retainedFirstSeq: number },
): void {
  const { changes } = db
    .prepare(
      `UPDATE audit_anchors SET policy_version = ?, retained_first_seq = ?
       WHERE segment = ? AND purged_at IS NOT NULL`,
    )
    .run(checkpoint.policyVersion, checkpoint.retainedFirstSeq, segment)
  if (changes === 0) throw new Error(`audit: no purged anchor for segment ${segment} to checkpoint`)
}

export const listAnchors = (db: DbHandle): AuditAnchor[] =>
  db.all('SELECT * FROM audit_anchors ORDER BY segment').map(toAuditAnchor)
