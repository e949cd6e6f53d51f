import { setImmediate as nextRound } from 'node:timers/promises'
import type { DbHandle } from '../sqlite/handle.ts'
import { listAnchors } from './audit-chain.ts'
import {
  type AuditAnchor,
  type AuditRecord,
  auditRowHash,
  GENESIS_HASH,
  toAuditRecord,
} from './audit-record.ts'

export interface ChainVerification {
  ok: boolean
  rowsChecked: number
  /** The row at which the walk stopped; null when it ran to the end. */
  brokenAtSeq: number | null
  reason: string | null
  /** Segments whose anchor disagrees with its row: the log was rewritten, hashes and all. */
  anchorMismatches: number[]
  /** Rows are missing after the last one, up to the newest anchor. */
  tailTruncated: boolean
}

/** What the next row must follow. */
type Link = Pick<AuditRecord, 'seq' | 'hash'>

/**
 * Proves that no row was changed, moved or added, and that none was removed other than by a purge. A log of years takes
 * seconds, in which the process goes on with its other work; rows that are appended meanwhile are checked too.
 */
export async function verifyChain(db: DbHandle): Promise<ChainVerification> {
  const anchors = new Map(listAnchors(db).map(anchor => [anchor.segment, anchor]))
  const anchorMismatches: number[] = []
  let rowsChecked = 0
  let segment = -1
  let end: Link = { seq: 0, hash: GENESIS_HASH }

  for (let page = recordsAfter(db); page.length > 0; page = recordsAfter(db, end.seq)) {
    for (const record of page) {
      const previous = acrossPurgedSegments(anchors, segment, record.segment, end)
      const reason = typeof previous === 'string' ? previous : breakBetween(previous, record)
      if (reason !== null) {
        const brokenAtSeq = record.seq
        return { ok: false, rowsChecked, brokenAtSeq, reason, anchorMismatches, tailTruncated: false }
      }
      segment = record.segment
      end = record
      rowsChecked += 1
      const anchor = anchors.get(segment)
      if (anchor?.lastSeq === record.seq && anchor.lastHash !== record.hash) anchorMismatches.push(segment)
    }
    await nextRound()
  }

  const newest = [...anchors.values()].at(-1)
  const tailTruncated = newest !== undefined && newest.purgedAt === null && end.seq < newest.lastSeq
  return {
    ok: anchorMismatches.length === 0 && !tailTruncated,
    rowsChecked,
    brokenAtSeq: null,
    reason: tailTruncated ? 'rows are missing from the end of the chain' : null,
    anchorMismatches,
    tailTruncated,
  }
}

/** The link that the first row of segment `to` must follow, or the sentence that says why there is none. */
function acrossPurgedSegments(
  anchors: ReadonlyMap<number, AuditAnchor>,
  from: number,
  to: number,
  end: Link,
): Link | string {
  let link = end
  for (let segment = from + 1; segment < to; segment++) {
    const anchor = anchors.get(segment)
    if (!anchor) return `segment ${segment} is missing and has no anchor`
    if (anchor.purgedAt === null) return `segment ${segment} has no rows but its anchor is not marked purged`
    link = { seq: anchor.lastSeq, hash: anchor.lastHash }
  }
  return link
}

function breakBetween(previous: Link, record: AuditRecord): string | null {
  const { seq, segment, prevHash, hash } = record
  if (seq !== previous.seq + 1) return `sequence gap: expected ${previous.seq + 1}, found ${seq}`
  if (prevHash !== previous.hash) return 'prev_hash does not match the preceding row'
  if (auditRowHash(seq, segment, prevHash, record) !== hash) return 'row hash does not match its contents'
  return null
}

/** One page of the log, from its beginning without `seq`. */
const recordsAfter = (db: DbHandle, seq = Number.MIN_SAFE_INTEGER): AuditRecord[] =>
  db.all('SELECT * FROM audit_log WHERE seq > ? ORDER BY seq LIMIT 1000', seq).map(toAuditRecord)
