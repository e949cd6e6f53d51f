import { hash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { basename } from 'node:path'
import { errMessage } from '../../../shared/err-message.ts'
import { now } from '../../../shared/identifiers.ts'
import { closeDb, type DbHandle, type Row, transaction } from '../sqlite/handle.ts'
import { backupDatabase, pruneBackups, restoreBackup } from './backups.ts'

export interface Migration {
  /** Counts from 1 and gives the order. */
  version: number
  name: string
  sql?: string
  /** Runs after the SQL, in the same transaction. */
  run?: (db: DbHandle) => void
  /** False for what SQLite refuses to do inside a transaction. */
  useTransaction?: boolean
  /** For rebuilding a table that others refer to; every reference is checked before the commit. */
  foreignKeysOff?: boolean
  /** Only creates tables and indexes or adds columns, so that stopping before it leaves nothing to restore. */
  additive?: boolean
}

export interface MigrationResult {
  /** The versions committed now; a restore has undone them. */
  applied: number[]
  backupPath: string | null
  /** From now on the database may only be read. */
  degradedReadOnly: boolean
  writtenByAnotherBuild?: boolean
  /** The backup that took the database's place. The handle is closed then. */
  restoredFrom?: string
  error?: string
  /** What was thrown. */
  cause?: unknown
}

export interface MigrationOptions {
  db: DbHandle
  migrations: readonly Migration[]
  ledgerTable: string
  backupsDir: string
  clock?: () => number
  keepBackups?: number
}

type Ledger = Map<number, { name: string; checksum: string }>

/** Brings a database to the last version of its chain. Throws only when a backup cannot be put back. */
export function runMigrations(options: MigrationOptions): MigrationResult {
  const { db, migrations, ledgerTable, backupsDir, clock = now, keepBackups = 3 } = options
  const applied: number[] = []
  let backupPath: string | null = null
  try {
    const chain = migrations.toSorted((a, b) => a.version - b.version)
    assertChainWellFormed(chain)
    if (!db.readOnly) ensureLedger(db, ledgerTable)
    const ledger = readLedger(db, ledgerTable)

    const foreign = foreignVersions(chain, ledger)
    if (foreign.length > 0) {
      const versions = `migration${foreign.length > 1 ? 's' : ''} ${foreign.join(', ')}`
      const error = `${ledgerTable} records ${versions}, which this build does not carry — the file was written by a different version`
      return { applied, backupPath, degradedReadOnly: true, writtenByAnotherBuild: true, error }
    }
    assertUnchanged(chain, ledger)

    const pending = chain.filter(migration => !ledger.has(migration.version))
    const [first] = pending
    if (!first) return { applied, backupPath, degradedReadOnly: false }
    if (db.readOnly) throw new Error('migrations are pending but the database was opened read-only')

    const stoppingIsSafe = ledger.size === 0 || pending.every(migration => migration.additive)
    if (!stoppingIsSafe && db.path !== ':memory:') {
      backupPath = backupDatabase(db, backupsDir, first.version, clock())
      pruneBackups(backupsDir, keepBackups, basename(backupPath))
    }
    for (const migration of pending) {
      applyOne(db, migration, ledgerTable, clock)
      applied.push(migration.version)
    }
    return { applied, backupPath, degradedReadOnly: false }
  } catch (failure) {
    const result = { applied, backupPath, degradedReadOnly: true, error: errMessage(failure), cause: failure }
    if (backupPath === null || !existsSync(backupPath)) return result
    closeDb(db)
    restoreBackup(db.path, backupPath)
    return { ...result, restoredFrom: backupPath }
  }
}

function assertChainWellFormed(chain: readonly Migration[]): void {
  const seen = new Set<number>()
  for (const { version, name } of chain) {
    if (!Number.isInteger(version) || version < 1)
      throw new Error(`migration "${name}" has a non-positive version`)
    if (seen.has(version)) throw new Error(`migration version ${version} is used twice`)
    seen.add(version)
  }
}

function foreignVersions(chain: readonly Migration[], ledger: Ledger): number[] {
  const known = new Set(chain.map(migration => migration.version))
  return [...ledger.keys()].filter(version => !known.has(version))
}

function assertUnchanged(chain: readonly Migration[], ledger: Ledger): void {
  for (const migration of chain) {
    const stored = ledger.get(migration.version)?.checksum
    const checksum = migrationChecksum(migration)
    if (stored !== undefined && stored !== checksum) {
      const { version, name } = migration
      throw new Error(
        `migration ${version} (${name}) was modified after it was applied (ledger ${stored.slice(0, 12)}…, code ${checksum.slice(0, 12)}…)`,
      )
    }
  }
}

/** @internal Exported for tests. */
export function migrationChecksum({ version, name, sql = '' }: Migration): string {
  return hash('sha256', `${version}\n${name}\n${sql}`)
}

function ensureLedger(db: DbHandle, table: string): void {
  db.exec(`CREATE TABLE IF NOT EXISTS "${table}" (
    version INTEGER PRIMARY KEY NOT NULL,
    name TEXT NOT NULL,
    checksum TEXT NOT NULL,
    applied_at INTEGER NOT NULL
  )`)
}

/**
 * In ascending order of versions; a file without a ledger has applied nothing.
 * @internal Exported for tests.
 */
export function readLedger(db: DbHandle, table: string): Ledger {
  const exists = db.prepare("SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = ?").get(table)
  if (!exists) return new Map()
  const rows = db.all(`SELECT version, name, checksum FROM "${table}" ORDER BY version`)
  return new Map(rows.map(row => ledgerEntry(row, table)))
}

function ledgerEntry(row: Row, table: string): [number, { name: string; checksum: string }] {
  const { version, name, checksum } = row
  if (typeof version !== 'number' || typeof name !== 'string' || typeof checksum !== 'string')
    throw new Error(`${table}: malformed ledger row`)
  return [version, { name, checksum }]
}

/** Applies one migration together with its ledger row. */
function applyOne(db: DbHandle, migration: Migration, ledgerTable: string, clock: () => number): void {
  const { version, name, sql, run, useTransaction = true, foreignKeysOff = false } = migration
  const apply = () => {
    // A second process that starts at the same moment finds the work done.
    if (readLedger(db, ledgerTable).has(version)) return
    if (sql) db.exec(sql)
    run?.(db)
    if (foreignKeysOff) assertIntact(db, migration)
    db.prepare(`INSERT INTO "${ledgerTable}" (version, name, checksum, applied_at) VALUES (?, ?, ?, ?)`).run(
      version,
      name,
      migrationChecksum(migration),
      clock(),
    )
  }
  // SQLite ignores this switch inside a transaction.
  if (foreignKeysOff) db.exec('PRAGMA foreign_keys = OFF')
  try {
    if (useTransaction) transaction(db, apply)
    else apply()
  } finally {
    db.exec('PRAGMA foreign_keys = ON')
  }
}

function assertIntact(db: DbHandle, { version, name }: Migration): void {
  const violations = db.all('PRAGMA foreign_key_check').length
  if (violations > 0)
    throw new Error(`migration ${version} (${name}) left ${violations} foreign key violation(s)`)
  const verdict = db.prepare('PRAGMA integrity_check').get()?.integrity_check
  if (verdict !== 'ok') throw new Error(`migration ${version} (${name}) failed integrity_check: ${verdict}`)
}
