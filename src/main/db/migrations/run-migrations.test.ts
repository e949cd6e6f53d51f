/*
 * Runs migration chains against a real file in a temporary folder and checks what is applied, what
 * is backed up and what a failure leaves behind. Every test starts with a fresh folder and handle,
 * and the helpers work on that shared handle. A typical test first brings the database to some
 * version, then runs a longer, broken or foreign chain and compares the result with the ledger and
 * the files. When a failure has put a backup back, the handle is closed, so the test must reopen
 * it before it queries again.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { searchConversations } from '../search.ts'
import { closeDb, type DbHandle, openDb } from '../sqlite/handle.ts'
import { restoreBackup } from './backups.ts'
import { APP_MIGRATIONS, ENTITY_MIGRATIONS } from './migrations.ts'
import {
  type Migration,
  type MigrationOptions,
  migrationChecksum,
  readLedger,
  runMigrations,
} from './run-migrations.ts'

let folder: string
let backupsDir: string
let db: DbHandle
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-migrations-'))
  backupsDir = join(folder, 'backups')
  db = openDb({ path: join(folder, 'app.sqlite') })
})
afterEach(() => {
  closeDb(db)
  rmSync(folder, { recursive: true })
})

/**
 * The options come last, so a test can replace the handle, the ledger or the clock. The fixed
 * clock makes the names of backups predictable.
 */
const migrate = (migrations: readonly Migration[], options: Partial<MigrationOptions> = {}) =>
  runMigrations({
    db,
    migrations,
    ledgerTable: 'schema_migrations',
    backupsDir,
    clock: () => 1234,
    ...options,
  })
const upTo = (version: number) => APP_MIGRATIONS.filter(migration => migration.version <= version)
/**
 * Cutting by position works because the versions run from 1 without a gap: versionsAfter(6) starts
 * at 7.
 */
const versionsAfter = (version: number) => APP_MIGRATIONS.slice(version).map(migration => migration.version)
/**
 * Flags such as additive stay as they are, so the decision about a backup is the same as for the
 * real chain.
 */
const failing = (version: number) =>
  APP_MIGRATIONS.map(migration =>
    migration.version === version ? { ...migration, sql: 'nonsense' } : migration,
  )
const versions = (handle = db) => [...readLedger(handle, 'schema_migrations').keys()]
/**
 * The new handle replaces the shared one, so that the helpers and the clean-up after the test use
 * it too.
 */
const reopen = (readOnly = false) => {
  closeDb(db)
  db = openDb({ path: db.path, readOnly })
}
const addTask = (id: string, title: string) =>
  db.exec(`
    INSERT OR IGNORE INTO entity_refs VALUES ('person', 'person', 'Ada', NULL, 1);
    INSERT INTO conversations (id, created_by_entity_id, title, created_at, updated_at)
    VALUES ('${id}', 'person', '${title}', 1, 1)`)

test('both chains build a sound schema from nothing, in the order of their versions, once', () => {
  const all = APP_MIGRATIONS.map(migration => migration.version)
  expect(migrate(APP_MIGRATIONS.toReversed())).toEqual({
    applied: all,
    backupPath: null,
    degradedReadOnly: false,
  })
  expect(migrate(APP_MIGRATIONS).applied).toEqual([])
  // The foreign key check returns a row for each violation, so an empty list means that there are
  // none.
  expect([db.all('PRAGMA integrity_check'), db.all('PRAGMA foreign_key_check')]).toEqual([
    [{ integrity_check: 'ok' }],
    [],
  ])

  const entities = openDb({ path: ':memory:' })
  const options = { db: entities, ledgerTable: 'entity_schema_migrations' }
  expect(migrate(ENTITY_MIGRATIONS, options).applied).toEqual([1])
  closeDb(entities)
})

test('no released text has changed, for every database that took it would open read-only', () => {
  const chains = [...APP_MIGRATIONS, ...ENTITY_MIGRATIONS]
  // The checksum covers version, name and SQL, so renaming a step breaks this as much as editing
  // its text. A new migration needs an entry of its own here.
  expect(Object.fromEntries(chains.map(step => [step.name, migrationChecksum(step).slice(0, 8)]))).toEqual({
    '0001_init': 'c6c0ea5c',
    '0002_fts_and_audit_guards': 'a38d99ed',
    '0003_conversations_fts': '94ed7384',
    '0004_queued_turns': 'e1d6c334',
    '0005_delegation': 'e1ee3855',
    '0006_saved_tasks': '699f0a3c',
    '0007_schedule_shapes': 'e9532a34',
    '0008_pending_effects': '572bd44a',
    '0009_retention': 'c49d6594',
    '0010_missions': '73b17941',
    '0011_usage_ledger': '79841823',
    '0012_assistant_profiles': '85e0aba8',
    '0013_thread_marks': 'd379de87',
    '0014_hand_over_url': '55742625',
    '0015_resting_tasks': '4ccd796d',
    '0001_entities_init': '49645cb8',
  })
})

test('an older database is copied first, keeps what it holds and comes up to date', () => {
  migrate(upTo(6))
  addTask('task', 'Budget')
  db.exec(`
    INSERT INTO saved_tasks (id, title, instruction, created_at, updated_at) VALUES ('saved', 'S', 'Do', 1, 1);
    INSERT INTO saved_task_runs (id, saved_task_id, scheduled_for, claimed_at) VALUES ('run', 'saved', 1, 1)`)

  const { applied, backupPath } = migrate(APP_MIGRATIONS)
  expect(applied).toEqual(versionsAfter(6))
  // Version 7 is the first one pending and is not additive, so a copy is made. Its name joins that
  // version and the clock: 7 and 1234.
  expect(backupPath).toBe(join(backupsDir, 'pre-migration-7-1234.sqlite'))
  expect(statSync(backupPath ?? '').mode & 0o777).toBe(0o600)
  expect(db.all('SELECT saved_task_id FROM saved_task_runs')).toEqual([{ saved_task_id: 'saved' }])
  expect(db.all('SELECT assistant_profile FROM conversations')).toEqual([{ assistant_profile: 'general' }])
})

test('a failure puts the copy back, with every row where the search index looks for it', () => {
  migrate(upTo(6))
  addTask('first', 'Removed')
  addTask('second', 'Kept')
  // The deletion leaves a gap: 'second' keeps row number 2. A copy that numbered its rows afresh
  // would move it to 1, and the search index would miss it.
  db.exec("DELETE FROM conversations WHERE id = 'first'")

  // Steps 7 and 8 are committed before 9 fails. They stay listed as applied although the restore
  // undoes them, which is why the ledger ends at 6 again.
  const result = migrate(failing(9))
  expect(result).toMatchObject({
    applied: [7, 8],
    degradedReadOnly: true,
    error: 'near "nonsense": syntax error',
  })
  expect(result.restoredFrom).toBe(result.backupPath)
  expect(readdirSync(folder)).toEqual(['app.sqlite', 'backups'])
  reopen()
  expect(versions()).toEqual([1, 2, 3, 4, 5, 6])
  expect(searchConversations(db, 'kept').map(hit => hit.conversationId)).toEqual(['second'])

  expect(migrate(APP_MIGRATIONS, { clock: () => 1235 }).degradedReadOnly).toBe(false)
})

test('the write-ahead log of a failed database is gone before its copy is put back', () => {
  const database = join(folder, 'failed.sqlite')
  // SQLite would take a log left beside the restored file for its own. Each file holds its suffix
  // as text, and the backup itself must survive the restore.
  for (const suffix of ['', '-wal', '-shm', '.copy']) writeFileSync(database + suffix, suffix)
  restoreBackup(database, `${database}.copy`)
  expect(readdirSync(folder).filter(name => name.startsWith('failed'))).toEqual([
    'failed.sqlite',
    'failed.sqlite.copy',
  ])
})

test('a failure among steps that only add keeps what was done, and the next start goes on from there', () => {
  migrate(upTo(7))
  // Everything from 8 on is additive, so no copy is made and the handle stays open. Step 8 remains
  // in the ledger, and the next run begins with 9.
  expect(migrate(failing(9))).toMatchObject({ applied: [8], backupPath: null, degradedReadOnly: true })
  expect(db.closed).toBe(false)
  expect(migrate(APP_MIGRATIONS).applied).toEqual(versionsAfter(8))
})

test('the newest copies survive, that of this very migration even after the clock was set back, and no half ones', () => {
  migrate(upTo(1))
  mkdirSync(backupsDir)
  writeFileSync(join(backupsDir, 'pre-migration-7-4.sqlite.unfinished'), '')
  // The three newest stay, by their time and not by their version: 9999, the new 1234 and 3. The
  // times 1 and 2 go, and so does the unfinished file.
  for (const name of ['7-1', '7-2', '13-3', '7-9999'])
    writeFileSync(join(backupsDir, `pre-migration-${name}.sqlite`), '')
  const { backupPath } = migrate(APP_MIGRATIONS)
  expect(readdirSync(backupsDir)).toEqual([
    'pre-migration-13-3.sqlite',
    basename(backupPath ?? ''),
    'pre-migration-7-9999.sqlite',
  ])
})

/**
 * Without SQL a step changes nothing but the ledger.
 */
const step = (version: number, sql = ''): Migration => ({ version, name: `step ${version}`, sql })

test.each([
  ['a version used twice', [step(5), step(5)], 'migration version 5 is used twice'],
  ['a version below 1', [step(0)], 'migration "step 0" has a non-positive version'],
  [
    'a changed text',
    [step(1, '--')],
    /^migration 1 \(step 1\) was modified after it was applied \(ledger [0-9a-f]{12}…, code [0-9a-f]{12}…\)$/,
  ],
  [
    'a rebuild that leaves a row without its parent',
    [
      step(1),
      step(2, 'CREATE TABLE a (id TEXT PRIMARY KEY); CREATE TABLE b (a TEXT REFERENCES a)'),
      { ...step(3, "INSERT INTO b VALUES ('none')"), foreignKeysOff: true },
    ],
    'migration 3 (step 3) left 1 foreign key violation(s)',
  ],
])('%s stops the chain', (_, chain, error) => {
  // Step 1 is in the ledger before each chain runs, which the case of the changed text needs: its
  // checksum no longer matches the stored one.
  migrate([step(1)])
  const result = migrate(chain)
  expect(result.degradedReadOnly).toBe(true)
  expect(result.error).toMatch(error)
})

test('a step in code belongs to its migration, which may also run outside a transaction', () => {
  const table = {
    ...step(1, 'CREATE TABLE a (id)'),
    run: (handle: DbHandle) => handle.exec('INSERT INTO a VALUES (1)'),
  }
  // The DELETE runs before the throw, so the row is still there afterwards only if both were
  // rolled back together.
  const stuck = {
    ...step(2, 'DELETE FROM a'),
    run: () => {
      throw new Error('stuck')
    },
  }
  expect(migrate([table, stuck])).toMatchObject({ applied: [1], error: 'stuck' })
  expect(db.all('SELECT * FROM a')).toEqual([{ id: 1 }])
  expect(migrate([table, step(2, 'VACUUM')]).error).toContain('within a transaction')
  // The failed VACUUM was not additive, so its backup was put back and the handle closed.
  reopen()
  expect(migrate([table, { ...step(2, 'VACUUM'), useTransaction: false }])).toMatchObject({ applied: [2] })
})

test('a second process that starts at the same moment finds the work done', () => {
  const table = step(2, 'CREATE TABLE a (id)')
  const other = openDb({ path: db.path })
  // The other handle applies step 2 while step 1 is running, outside a transaction. Step 2 was
  // already on the pending list here, so only the second look into the ledger keeps CREATE TABLE
  // from running twice. It still counts as applied.
  const meanwhile = { ...step(1), useTransaction: false, run: () => void migrate([table], { db: other }) }
  expect(migrate([meanwhile, table])).toMatchObject({ applied: [1, 2], degradedReadOnly: false })
  closeDb(other)
})

test('a database of another build is left alone, however many steps it is ahead', () => {
  migrate([step(1), step(13)])
  // Step 2 is pending, yet it is not applied: unknown versions are looked for before any work
  // starts.
  expect(migrate([step(1), step(2)])).toEqual({
    applied: [],
    backupPath: null,
    degradedReadOnly: true,
    writtenByAnotherBuild: true,
    error:
      'schema_migrations records migration 13, which this build does not carry — the file was written by a different version',
  })
  migrate([step(1), step(13), step(14)])
  expect(migrate([step(1)]).error).toContain('records migrations 13, 14, which')
})

test('a read-only database is never written to', () => {
  db.exec('CREATE TABLE other (id)')
  reopen(true)
  // No ledger can be created here, so the file counts as having applied nothing and the whole
  // chain is pending. An empty chain leaves nothing to do and is no failure.
  expect(migrate(APP_MIGRATIONS)).toMatchObject({
    degradedReadOnly: true,
    error: 'migrations are pending but the database was opened read-only',
  })
  expect(migrate([]).degradedReadOnly).toBe(false)
})
