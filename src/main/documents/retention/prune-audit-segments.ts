import { setImmediate as nextRound } from 'node:timers/promises'
import {
  type AuditAnchor,
  type DbHandle,
  listAnchors,
  purgeSegment,
  stampRetentionCheckpoint,
  verifyChain,
} from '../../db/index.ts'
import { AUDIT_RETENTION_DAYS, DAY_MS, RETENTION_POLICY_VERSION } from './retention-policy.ts'

export interface AuditPruning {
  auditSegmentsPurged: number
  auditRowsPurged: number
  auditSkippedReason: string | null
}

export const NOTHING_PRUNED: AuditPruning = {
  auditSegmentsPurged: 0,
  auditRowsPurged: 0,
  auditSkippedReason: null,
}

/** Purges old sealed segments, but only from a chain that verifies: else the purge would bury the evidence. */
export async function pruneAuditSegments(db: DbHandle, now: number): Promise<AuditPruning> {
  const cutoff = now - AUDIT_RETENTION_DAYS * DAY_MS
  const due = listAnchors(db).filter(anchor => anchor.purgedAt === null && isOlder(db, anchor, cutoff))
  if (due.length === 0) return NOTHING_PRUNED
  const { ok, reason } = await verifyChain(db)
  if (!ok) return { ...NOTHING_PRUNED, auditSkippedReason: reason ?? 'the audit chain did not verify' }

  let auditRowsPurged = 0
  // With its commit SQLite would also checkpoint, and the process would stand still for almost twice as long.
  db.exec('PRAGMA wal_autocheckpoint = 0')
  try {
    for (const { segment } of due) {
      auditRowsPurged += purgeSegment(db, segment, now)
      await nextRound()
      db.exec('PRAGMA wal_checkpoint')
      await nextRound()
    }
  } finally {
    db.exec('PRAGMA wal_autocheckpoint = 1000')
  }
  const retainedFirstSeq = Number(db.prepare('SELECT min(seq) AS seq FROM audit_log').get()?.seq)
  for (const { segment } of due) {
    stampRetentionCheckpoint(db, segment, { policyVersion: RETENTION_POLICY_VERSION, retainedFirstSeq })
  }
  return { auditSegmentsPurged: due.length, auditRowsPurged, auditSkippedReason: null }
}

/** The last row of a young segment settles it at once; this runs at every start. */
function isOlder(db: DbHandle, { firstSeq, lastSeq }: AuditAnchor, cutoff: number): boolean {
  const newestFrom = (seq: number) =>
    db.prepare('SELECT max(at) AS at FROM audit_log WHERE seq BETWEEN ? AND ?').get(seq, lastSeq)?.at
  if (Number(newestFrom(lastSeq)) >= cutoff) return false
  const newest = newestFrom(firstSeq)
  return typeof newest === 'number' && newest < cutoff
}
