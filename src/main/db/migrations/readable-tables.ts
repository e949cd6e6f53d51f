/**
 * A database that is only read from may hold tables that this build cannot read: from before a migration that failed,
 * or with a damaged page. One such table in a query is enough to make every task seem gone. So each gets a temporary
 * table in front of it, in memory and with the same name, that holds what can be read.
 */

import { reqText } from '../sqlite/columns.ts'
import { closeDb, type DbHandle, openDb, type SqlValue } from '../sqlite/handle.ts'
import { type MigrationOptions, runMigrations } from './run-migrations.ts'

/** They grow with every message and action: checking them would hold up the start, and damage in them hides no task. */
const GROWING_TABLES = ['messages', 'audit_log', 'usage_events']

type Schema = Pick<MigrationOptions, 'migrations' | 'ledgerTable'>

/** The names of the tables, growing ones aside, in which a page is damaged. */
export const damagedTables = (db: DbHandle): string[] =>
  tablesOf(db).filter(table => !GROWING_TABLES.includes(table) && isDamaged(db, table))

/** Makes a database that is only read from look like one of this build. */
export function coverUnreadableTables(db: DbHandle, schema: Schema): void {
  const model = openDb({ path: ':memory:' })
  // Temporary tables count as writes, and their references would be looked for among themselves.
  db.exec('PRAGMA temp_store = MEMORY; PRAGMA foreign_keys = OFF; PRAGMA query_only = OFF')
  try {
    runMigrations({ ...schema, db: model, backupsDir: '' })
    const damaged = damagedTables(db)
    for (const table of tablesOf(model)) {
      const columns = columnsOf(model, table)
      const present = columnsOf(db, table)
      const stored = columns.filter(column => present.includes(column))
      if (stored.length === columns.length && !damaged.includes(table)) continue
      const { sql } = model.prepare('SELECT sql FROM sqlite_schema WHERE name = ?').get(table) ?? {}
      db.exec(String(sql).replace('CREATE TABLE', 'CREATE TEMP TABLE'))
      if (stored.length > 0) copyReadableRows(db, table, stored)
    }
  } finally {
    db.exec('PRAGMA query_only = ON')
    closeDb(model)
  }
}

/** Each row keeps its number, by which the search finds it. */
function copyReadableRows(db: DbHandle, table: string, columns: string[]): void {
  const values = columns.map(() => '?')
  const insert = db.prepare(`INSERT OR IGNORE INTO temp.${table} (rowid, ${columns}) VALUES (?, ${values})`)
  const next = (condition: string) =>
    db.prepare(`SELECT rowid AS place, ${columns} FROM main.${table} WHERE rowid ${condition} LIMIT 1`)
  // A damaged page can also lead back to where one has been.
  const copied = new Set<unknown>()
  // What lies behind a damaged page is reached from the other end.
  for (const { from, following } of [
    { from: Number.MIN_SAFE_INTEGER, following: next('> ? ORDER BY rowid') },
    { from: Number.MAX_SAFE_INTEGER, following: next('< ? ORDER BY rowid DESC') },
  ]) {
    try {
      for (
        let row = following.get(from);
        row && !copied.has(row.place);
        row = following.get(Number(row.place))
      ) {
        copied.add(row.place)
        insert.run(Number(row.place), ...columns.map(column => row?.[column] as SqlValue))
      }
    } catch {
      // The damaged page.
    }
  }
}

const tablesOf = (db: DbHandle): string[] =>
  db
    .all(
      `SELECT name FROM pragma_table_list WHERE schema = 'main' AND type = 'table' AND name NOT LIKE 'sqlite_%'`,
    )
    .map(row => reqText(row, 'name'))

const columnsOf = (db: DbHandle, table: string): string[] =>
  db.all(`SELECT name FROM pragma_table_info(?, 'main')`, table).map(row => reqText(row, 'name'))

/** The check also complains of values that break a rule of their column. They can be read, and lose nobody their data. */
function isDamaged(db: DbHandle, table: string): boolean {
  try {
    const complaints = db.all('SELECT quick_check FROM pragma_quick_check(?)', table)
    return complaints.some(row => /^\*\*\* in database|malformed/.test(reqText(row, 'quick_check')))
  } catch {
    return true
  }
}
