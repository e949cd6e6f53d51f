/*
 * Tests the hash chain of the audit log: what a row's hash covers, which changes `verifyChain`
 * notices, and how a sealed segment is purged. The first tests each use a database of their own.
 * The later ones share a log of 10,003 rows, just long enough to seal segment 0, since filling it
 * for each case would be slow. `verifyAfter` rolls each change back, but the last test really
 * purges the segment, so it has to stay behind the others.
 */
import { createHash } from 'node:crypto'
import { beforeAll, expect, test } from 'vitest'
import { testDatabases } from '../databases.fixture.ts'
import type { DbHandle } from '../sqlite/handle.ts'
import {
  AUDIT_SEGMENT_SIZE,
  type AuditInput,
  appendAudit,
  listAnchors,
  purgeSegment,
  stampRetentionCheckpoint,
} from './audit-chain.ts'
import { auditRowHash, GENESIS_HASH, toAuditRecord } from './audit-record.ts'
import { verifyChain } from './verify-audit-chain.ts'

const entry = (subject: string): AuditInput => ({ actor: 'agent', kind: 'command', subject, at: 1 })

test('the first row hashes its place and its contents, in an order that storage cannot change', () => {
  const db = testDatabases().app
  const { record, sealed } = appendAudit(db, {
    at: 1700000000000,
    actor: 'user',
    kind: 'purge',
    subject: 'conversation:c1',
    payload: { conversationId: 'c1', threadIds: ['t1'], messagesDeleted: 2, ftsRowsDeleted: 0 },
  })
  // Written out by hand instead of calling `auditRowHash`, so a change of format fails here before
  // it makes stored logs unverifiable. Members stand in alphabetical order, also within the
  // payload, and absent values are written as null.
  const text =
    '{"actor":"user","at":1700000000000,"decision":null,"kind":"purge","payload":{"conversationId":"c1",' +
    '"ftsRowsDeleted":0,"messagesDeleted":2,"threadIds":["t1"]},"rung":null,"subject":"conversation:c1",' +
    '"threadId":null,"turnId":null}'
  const hash = createHash('sha256').update(`1|0|${GENESIS_HASH}|${text}`).digest('hex')
  // `sealed` is null because an empty log has no earlier segment to close.
  expect([record.seq, record.segment, record.prevHash, record.hash, sealed]).toEqual([
    1,
    0,
    GENESIS_HASH,
    hash,
    null,
  ])
})

test('whatever a row is given, the chain verifies', async () => {
  const db = testDatabases().app
  // Halves of surrogate pairs, a NUL, a line separator and an empty text. `appendAudit` replaces
  // the lone halves before it hashes, so the hash fits what SQLite gives back.
  const awkward = ['half \ud83d', '\udca9 half', 'nul \0 nul', '\u2028 é \u{1f600}', '']
  for (const text of awkward) {
    // JSON cannot carry these values unchanged: it drops an undefined member, writes NaN as null
    // and -0 as 0. The chain holds because the hash is taken from the encoded payload after
    // decoding it again.
    const payload = {
      [text]: text,
      nothing: undefined,
      when: new Date(0),
      list: [undefined, Number.NaN],
      small: -0,
    }
    // The rung comes from another process, past the types.
    const rung = 9 as 3
    // The column keeps the 9, but `toAuditEntry` clamps it to 3 both before hashing and when
    // reading, so both sides hash the same number.
    appendAudit(db, { ...entry(text), threadId: text, turnId: text, payload, rung, decision: 'deny' })
  }
  expect(await verifyChain(db)).toMatchObject({ ok: true, rowsChecked: awkward.length, reason: null })
})

test('the log refuses to be edited', () => {
  const db = testDatabases().app
  appendAudit(db, entry('ls'))
  expect(() => db.exec("UPDATE audit_log SET subject = 'rm'")).toThrow('audit_log is append-only')
  expect(() => db.exec('DELETE FROM audit_log')).toThrow('audit_log rows are removable only by segment purge')
  // Segment 0 has a row but no anchor yet; only a row of the next segment would seal it.
  expect(() => purgeSegment(db, 0, 1)).toThrow('audit: refusing to purge unsealed segment 0')
})

let db: DbHandle
beforeAll(() => {
  db = testDatabases().app
  // Each row's time equals its `seq`. Row 10,001 opens segment 1 and thereby seals segment 0,
  // which is why the anchor's `sealedAt` is 10,001.
  for (let seq = 1; seq <= AUDIT_SEGMENT_SIZE + 3; seq++) appendAudit(db, { ...entry('ls'), at: seq })
})

/** Looks at the chain after a change, and takes the change back. */
async function verifyAfter(change: (db: DbHandle) => void) {
  // The triggers would refuse the change. SQLite can undo a dropped trigger, so the rollback
  // restores them along with the rows.
  db.exec('BEGIN; DROP TRIGGER audit_log_no_update; DROP TRIGGER audit_log_no_delete')
  try {
    change(db)
    // The `await` matters: without it, `finally` would roll back while the chain is still being
    // read.
    return await verifyChain(db)
  } finally {
    db.exec('ROLLBACK')
  }
}

/** What somebody could do who knows how the hashes are made. */
function rewriteEveryRow(): void {
  // Links the whole log anew from the genesis hash, so each row fits its neighbour again. The
  // anchor is left alone and still holds the old hash of row 10,000.
  let prevHash = GENESIS_HASH
  for (const row of db.all('SELECT * FROM audit_log ORDER BY seq')) {
    const record = { ...toAuditRecord(row), subject: 'pwd' }
    const hash = auditRowHash(record.seq, record.segment, prevHash, record)
    db.prepare('UPDATE audit_log SET subject = ?, prev_hash = ?, hash = ? WHERE seq = ?').run(
      record.subject,
      prevHash,
      hash,
      record.seq,
    )
    prevHash = hash
  }
}

// `brokenAtSeq` names the row where the walk stops, not always the one that was touched: with row
// 3 deleted, it is 4. After the full rewrite no row looks wrong, so `reason` is null and only the
// anchor of segment 0 disagrees.
test.each<[string, string | (() => void), object]>([
  ['nothing changed', '', { ok: true, rowsChecked: 10_003 }],
  [
    'a payload was changed',
    `UPDATE audit_log SET payload = '{"x":1}' WHERE seq = 7`,
    { ok: false, rowsChecked: 6, brokenAtSeq: 7, reason: 'row hash does not match its contents' },
  ],
  [
    'a row was removed',
    'DELETE FROM audit_log WHERE seq = 3',
    { brokenAtSeq: 4, reason: 'sequence gap: expected 3, found 4' },
  ],
  [
    'a link was changed',
    "UPDATE audit_log SET prev_hash = 'x' WHERE seq = 3",
    { brokenAtSeq: 3, reason: 'prev_hash does not match the preceding row' },
  ],
  [
    'the first segment was removed',
    'DELETE FROM audit_log WHERE segment = 0',
    { brokenAtSeq: 10_001, reason: 'segment 0 has no rows but its anchor is not marked purged' },
  ],
  [
    'the first segment was removed with its anchor',
    'DELETE FROM audit_log WHERE segment = 0; DELETE FROM audit_anchors',
    { brokenAtSeq: 10_001, reason: 'segment 0 is missing and has no anchor' },
  ],
  [
    'the end was cut off',
    'DELETE FROM audit_log WHERE seq > 9990',
    {
      ok: false,
      tailTruncated: true,
      brokenAtSeq: null,
      reason: 'rows are missing from the end of the chain',
    },
  ],
  ['every row was rewritten', rewriteEveryRow, { ok: false, reason: null, anchorMismatches: [0] }],
])('%s', async (_, change, expected) => {
  expect(await verifyAfter(() => (typeof change === 'string' ? db.exec(change) : change()))).toMatchObject(
    expected,
  )
})

test('a sealed segment can be purged, and the chain goes on from its anchor', async () => {
  const [anchor] = listAnchors(db)
  expect(anchor).toMatchObject({ segment: 0, firstSeq: 1, lastSeq: 10_000, sealedAt: 10_001, purgedAt: null })
  const checkpoint = { policyVersion: 'v1', retainedFirstSeq: 10_001 }
  // A checkpoint needs an anchor with `purged_at` set, so it is refused until the purge has run.
  expect(() => stampRetentionCheckpoint(db, 0, checkpoint)).toThrow(
    'audit: no purged anchor for segment 0 to checkpoint',
  )

  // A second purge finds no rows and returns 0, yet it stamps the anchor again: `purgedAt` ends as
  // 6, not 5.
  expect([purgeSegment(db, 0, 5), purgeSegment(db, 0, 6)]).toEqual([10_000, 0])
  stampRetentionCheckpoint(db, 0, checkpoint)
  expect(listAnchors(db)).toEqual([{ ...anchor, purgedAt: 6, ...checkpoint }])
  // Rows 10,001 to 10,003 are left, and the first of them links to the hash kept in the anchor.
  expect(await verifyChain(db)).toMatchObject({ ok: true, rowsChecked: 3 })
  // The purge has set `purge_active` back to 0, so the trigger refuses deletions again.
  expect(() => db.exec('DELETE FROM audit_log')).toThrow('segment purge')
})
