/*
 * Checks that a database open only for reading still shows its tasks when a page is damaged or its
 * schema is older. The damage tests alter the bytes of one stored file, open it read-only, cover
 * the unreadable tables and list what is left; the last test builds an older schema in memory
 * instead. The covering has to come before the queries that are expected to succeed.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startTestTask, testDatabases } from '../databases.fixture.ts'
import { searchConversations } from '../search.ts'
import { closeDb, openDb } from '../sqlite/handle.ts'
import { conversationOverview } from '../tasks/conversation-overview.ts'
import { listConversations } from '../tasks/conversations.ts'
import { markedThreads } from '../tasks/threads.ts'
import { APP_MIGRATIONS } from './migrations.ts'
import { coverUnreadableTables, damagedTables } from './readable-tables.ts'
import { runMigrations } from './run-migrations.ts'

const SCHEMA = { migrations: APP_MIGRATIONS, ledgerTable: 'schema_migrations' }
/**
 * SQLite counts pages from 1, so page n fills the bytes from (n - 1) * 4096 up to n * 4096: page 3
 * starts at 8192.
 */
const PAGE_BYTES = 4096

/** A database of 100 tasks, and the pages that hold them. */
function storedTasks() {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-damage-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const path = join(folder, 'app.sqlite')
  const stores = testDatabases()
  for (let task = 0; task < 100; task++) startTestTask(stores, `task ${task}`)
  // This writes one complete file without a write-ahead log beside it, so the bytes read next are
  // the whole database.
  stores.app.prepare('VACUUM INTO ?').run(path)
  const whole = readFileSync(path)
  const tables = openDb({ path })
  const pages = tables.all("SELECT rootpage FROM sqlite_schema WHERE name = 'conversations'")
  closeDb(tables)
  // The root of a table this small holds the numbers of its leaves.
  const root = Number(pages[0]?.rootpage)
  return { path, whole, leaves: leavesBelow(whole.subarray((root - 1) * PAGE_BYTES, root * PAGE_BYTES)) }
}

test('a damaged page costs only the tasks that it holds', () => {
  const { path, whole, leaves } = storedTasks()
  const listed = leaves.map(page => {
    // Buffer.from copies, so each round damages one leaf of an otherwise intact file.
    writeFileSync(path, Buffer.from(whole).fill(0x5a, (page - 1) * PAGE_BYTES, page * PAGE_BYTES))
    const db = openDb({ path, readOnly: true })
    expect(() => listConversations(db, { limit: 500 })).toThrow('malformed')
    expect(damagedTables(db)).toEqual(['conversations'])
    coverUnreadableTables(db, SCHEMA)
    const tasks = listConversations(db, { limit: 500 })
    const [newest] = tasks
    // The search reaches a task by its row number, so a hit shows that the copy kept it.
    expect(searchConversations(db, String(newest?.title))).toContainEqual(
      expect.objectContaining({ conversationId: newest?.id }),
    )
    closeDb(db)
    return tasks.length
  })
  const lost = listed.map(tasks => 100 - tasks)
  // A task lies on one leaf and is lost in one round only: leaves of 40, 40 and 20 tasks would add
  // up to 100. A larger sum would mean that readable neighbours went too.
  expect(lost.reduce((sum, tasks) => sum + tasks)).toBe(100)
  expect(Math.max(...lost)).toBeLessThan(100)
})

test.each([
  [
    'lies in the place of the last',
    (whole: Buffer, first: number, last: number) =>
      whole.copyWithin((last - 1) * PAGE_BYTES, (first - 1) * PAGE_BYTES, first * PAGE_BYTES),
  ],
  ['is where the file was cut off', (whole: Buffer, first: number) => whole.subarray(0, first * PAGE_BYTES)],
])('what remains can be read when the first page %s', (_, damage) => {
  const { path, whole, leaves } = storedTasks()
  writeFileSync(path, damage(whole, Math.min(...leaves), Math.max(...leaves)))
  const db = openDb({ path, readOnly: true })
  onTestFinished(() => closeDb(db))
  coverUnreadableTables(db, SCHEMA)
  expect(listConversations(db)).not.toEqual([])
})

/** The pages to which an inner page of a table leads: its last one, and one in each cell. */
function leavesBelow(page: Buffer): number[] {
  // Bytes 3 and 4 count the cells, and from byte 12 on two bytes each give the offset of a cell. A
  // cell opens with the number of a child page and the last child stands at byte 8, so two cells
  // lead to three pages.
  const cells = Array.from({ length: page.readUInt16BE(3) }, (_, cell) => page.readUInt16BE(12 + 2 * cell))
  return [...cells, 8].map(at => page.readUInt32BE(at))
}

test.each([3, 7, 12])('what version %i of the schema holds can be read by this build', version => {
  const db = openDb({ path: ':memory:' })
  onTestFinished(() => closeDb(db))
  const migrations = APP_MIGRATIONS.filter(migration => migration.version <= version)
  runMigrations({ ...SCHEMA, db, migrations, backupsDir: '' })
  db.exec(`
    INSERT INTO entity_refs VALUES ('person', 'person', 'Ada', NULL, 1);
    INSERT INTO conversations (id, created_by_entity_id, title, created_at, updated_at)
    VALUES ('task', 'person', 'Bread', 1, 1)`)
  // The handle was opened for writing; the covering leaves query_only on, which is why the DELETE
  // below is refused.
  coverUnreadableTables(db, SCHEMA)
  expect(listConversations(db)).toMatchObject([{ title: 'Bread', assistantProfile: 'general' }])
  expect(conversationOverview(db, 'task')).toMatchObject({ queuedTurns: 0 })
  expect(markedThreads(db).size).toBe(0)
  expect(() => db.exec('DELETE FROM conversations')).toThrow('readonly')
})
