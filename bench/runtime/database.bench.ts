/*
 * Measures the database at a size that takes long use to reach: 5,000 tasks, 100,000 messages and
 * 100,000 audit rows in a temporary file. It fills the tables first, then compares appending,
 * listing, searching and verifying with the plainest work that gives a similar result. The
 * comparisons share one database and run in order, so rows appended by the first are there for the
 * later ones. Purging the audit log comes last, because the verification before it needs those
 * rows.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { auditRowHash, toAuditRecord } from '../../src/main/db/audit/audit-record.ts'
import {
  APP_MIGRATIONS,
  appendAudit,
  appendMessage,
  closeDb,
  createConversation,
  listConversations,
  listMessages,
  openDb,
  runMigrations,
  searchConversations,
  transaction,
  verifyChain,
  writeRef,
} from '../../src/main/db/index.ts'
import { pruneAuditSegments } from '../../src/main/documents/retention/prune-audit-segments.ts'
import { DAY_MS } from '../../src/main/documents/retention/retention-policy.ts'
import { uuidv7 } from '../../src/shared/identifiers.ts'
import { compare, longestStall, timed } from '../runner.ts'

const TASKS = 5000
const MESSAGES = 100_000
const AUDIT_ROWS = 100_000

const folder = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
const db = openDb({ path: join(folder, 'app.sqlite') })
// A failed comparison still closes the database and removes its folder, in this order.
try {
  runMigrations({ db, migrations: APP_MIGRATIONS, ledgerTable: 'schema_migrations', backupsDir: folder })
  fill()
  await measure()
} finally {
  closeDb(db)
  rmSync(folder, { recursive: true })
}

function fill(): void {
  const text = proseWriter()
  // Comes first, since the tasks and messages below name this person as their creator and author.
  writeRef(db, { id: 'person', kind: 'person', displayName: 'Ada', deletedAt: null, syncedAt: 1 })
  // One transaction for all the rows spares a commit for each insert.
  transaction(db, () => {
    for (let task = 0; task < TASKS; task++)
      createConversation(db, { id: `task${task}`, createdByEntityId: 'person', title: text(5) }, task)
    const insert = bareInsert()
    // Deals the messages out in turn, 20 to a task, with 10 to 89 words each. Message 12,345 goes
    // to task2345 with sequence 3 and has 35 words.
    for (let message = 0; message < MESSAGES; message++)
      insert(message % TASKS, Math.floor(message / TASKS) + 1, text(10 + (message % 80)))
  })
  // Audit rows go through appendAudit and not a bare insert, as each carries the hash of the one
  // before, which verifyChain checks.
  for (let row = 0; row < AUDIT_ROWS; row++) {
    const payload = { cwd: '/Users/ada/work', exitCode: 0, durationMs: row }
    appendAudit(db, { actor: 'agent', kind: 'command', subject: text(6), rung: 1, decision: 'auto', payload })
  }
}

async function measure(): Promise<void> {
  const text = proseWriter()
  const parts = () => [{ v: 1 as const, type: 'text' as const, text: text(40) }]
  // Shared by both sides and never reset, so every append moves on to the next task.
  let appended = 0
  const insert = bareInsert()
  await compare({
    what: 'appending a message, against the bare insert, 500 times',
    ours: times(500, () => {
      appendMessage(db, { conversationId: `task${appended++ % TASKS}`, authorId: 'person', parts: parts() })
    }),
    baseline: times(500, () => insert(appended++ % TASKS, 1_000_000 + appended, text(40))),
    target: { times: 1.5 },
    rounds: 21,
  })

  await compare({
    what: 'a page of 50 messages, against reading its rows',
    ours: times(1, () => listMessages(db, 'task1', { limit: 50 })),
    baseline: times(1, () =>
      db.all("SELECT * FROM messages WHERE conversation_id = 'task1' ORDER BY sequence DESC LIMIT 50"),
    ),
    target: { ms: 2 },
  })
  await compare({
    what: 'a list of 50 tasks, against reading its rows',
    ours: times(1, () => listConversations(db)),
    baseline: times(1, () =>
      db.all('SELECT * FROM conversations WHERE archived_at IS NULL ORDER BY updated_at DESC LIMIT 50'),
    ),
    target: { ms: 2 },
  })

  for (const query of ['word900x', 'word100x word20x', 'word1x']) {
    // Quotes each word and makes the last one a prefix: word100x word20x becomes "word100x"
    // "word20x"*, which asks for both.
    const match = `"${query.replaceAll(' ', '" "')}"*`
    const { count } =
      db.all('SELECT count(*) AS count FROM messages_fts WHERE messages_fts MATCH ?', match)[0] ?? {}
    await compare({
      what: `finding "${query}" in ${count} messages, against ranking them`,
      ours: times(1, () => searchConversations(db, query)),
      baseline: times(1, () =>
        db.all('SELECT rowid FROM messages_fts WHERE messages_fts MATCH ? ORDER BY rank LIMIT 20', match),
      ),
      target: { ms: 20 },
    })
  }
  // The generated prose holds only words such as word12x, so neither side has a match to find.
  await compare({
    what: `finding "山田" inside the phrases of ${MESSAGES} messages, against reading these`,
    ours: times(1, () => searchConversations(db, '山田')),
    baseline: times(1, () => db.all("SELECT rowid FROM messages_fts WHERE body LIKE '%山田%'")),
    target: { times: 2 },
  })

  // Read before the clock starts, so the baseline is hashing alone, without the database.
  const records = db.all('SELECT * FROM audit_log').map(toAuditRecord)
  await compare({
    what: `verifying ${AUDIT_ROWS} audit rows, against hashing them in memory`,
    ours: () => timed(() => verifyChain(db)),
    baseline: times(1, () => {
      for (const row of records) auditRowHash(row.seq, row.segment, row.prevHash, row)
    }),
    target: { times: 5 },
  })

  // Dates the purge 365 days ahead, which makes the rows just written look old.
  const nextYear = Date.now() + 365 * DAY_MS
  // One round only, for a purge cannot be repeated on rows that are gone.
  await compare({
    what: 'the longest stall while they are checked and purged, against an idle process',
    ours: () => longestStall(() => pruneAuditSegments(db, nextYear)),
    baseline: () => longestStall(() => sleep(100)),
    target: { ms: 100 },
    rounds: 1,
  })
}

/**
 * Times the whole loop and not single calls. Nothing is awaited, so the work has to be
 * synchronous.
 */
function times(count: number, work: () => unknown) {
  return () =>
    timed(() => {
      for (let done = 0; done < count; done++) work()
    })
}

/**
 * Prepares the statement once, so that each call pays only for making the values and running it.
 */
function bareInsert() {
  const insert = db.prepare(
    `INSERT INTO messages (id, conversation_id, sequence, author_id, parts, created_at) VALUES (?, ?, ?, 'person', ?, 1)`,
  )
  return (task: number, sequence: number, text: string) =>
    insert.run(uuidv7(), `task${task}`, sequence, JSON.stringify([{ v: 1, type: 'text', text }]))
}

/** Writes words as often as people do: the second half as often as the first, the third a third as often. */
function proseWriter() {
  // A fixed seed gives the same text on every run. The products stay below 2 ** 53, so they are
  // exact, and the state never becomes 0, at which it would stay.
  let seed = 1
  const random = () => {
    seed = (seed * 48_271) % 2_147_483_647
    return seed / 2_147_483_647
  }
  // A random 0.5 gives 20,000 ** 0.5 = 141.4, so word141x. The closing x keeps a prefix search for
  // word1x from finding word10x too.
  return (words: number) =>
    Array.from({ length: words }, () => `word${Math.floor(20_000 ** random())}x`).join(' ')
}
