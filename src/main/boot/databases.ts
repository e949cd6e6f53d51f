import { existsSync, readdirSync, statSync } from 'node:fs'
import {
  APP_MIGRATIONS,
  closeDb,
  coverUnreadableTables,
  type DbHandle,
  damagedTables,
  ENTITY_MIGRATIONS,
  type EntityStores,
  type MigrationResult,
  openDb,
  runMigrations,
} from '../db/index.ts'
import { createLogger, MAIN_EVENTS } from '../log/index.ts'
import type { PathResolver } from '../paths/index.ts'
import {
  type BootFailureCode,
  enterDegradedMode,
  takeReadOnlyRequest,
  whyReadOnly,
} from '../recovery/index.ts'
import { BootFailure, type PhaseRunner } from './phase-runner.ts'

const APP_CHAIN = { migrations: APP_MIGRATIONS, ledgerTable: 'schema_migrations' }
const ENTITY_CHAIN = { migrations: ENTITY_MIGRATIONS, ledgerTable: 'entity_schema_migrations' }

const log = createLogger('boot')

export interface OpenedDatabases extends EntityStores {
  /** Why nothing can be written to them: a sentence for the person. */
  readOnlyReason?: string
}

/**
 * Opens the databases and brings them up to date. Where that fails, `recover` asks the person, and settles only when
 * they want to go on with what can still be read.
 */
export async function bootDatabases(
  phases: PhaseRunner,
  paths: PathResolver,
  recover: (failure: BootFailure) => Promise<void>,
): Promise<OpenedDatabases> {
  // Where the library itself does not load, nothing can be read either.
  await phases.run('db-open', 'db-corrupt', () => closeDb(openDb({ path: ':memory:' })))
  const degradable = true
  const readOnly = (code: BootFailureCode, cause?: unknown) => ({
    ...openDatabases(paths, { readOnly: true }),
    readOnlyReason: whyReadOnly({ code, cause }),
  })
  if (takeReadOnlyRequest()) {
    enterDegradedMode('database-corrupt')
    return phases.run('db-open', 'db-corrupt', () => readOnly('db-corrupt'))
  }
  try {
    const db = await phases.run('db-open', 'db-corrupt', () => openDatabases(paths), { degradable })
    const migrate = () => migrateDatabases(db, paths)
    return await phases.run('db-migrate', 'db-migration-failed', migrate, { degradable })
  } catch (failure) {
    if (!(failure instanceof BootFailure && failure.degradable)) throw failure
    await recover(failure)
    return phases.run(failure.phase, 'db-corrupt', () => readOnly(failure.code, failure.cause))
  }
}

export function closeDatabases({ app, entities }: EntityStores): void {
  closeDb(app)
  closeDb(entities)
}

function openDatabases(paths: PathResolver, { readOnly = false } = {}): EntityStores {
  const { appDb, entitiesDb } = paths
  if (!readOnly) refuseLost(paths)
  const app = openChecked(appDb, APP_CHAIN, readOnly)
  try {
    return { app, entities: openChecked(entitiesDb, ENTITY_CHAIN, readOnly) }
  } catch (error) {
    closeDb(app)
    throw error
  }
}

/**
 * Where there is no file, or one of no length, SQLite begins a new database. Beside older data that would pass over the
 * loss of every task. The other database needs no such check: its rows are written anew at each start.
 */
function refuseLost({ appDb, rollouts, backups }: PathResolver): void {
  if (statSync(appDb, { throwIfNoEntry: false })?.size) return
  if ([rollouts, backups].some(folder => existsSync(folder) && readdirSync(folder).length > 0)) {
    const error = new Error(`${appDb} is missing or empty, though there is older data beside it`)
    // Not degradable: there is nothing to read.
    throw new BootFailure('db-open', 'db-corrupt', error)
  }
}

/** Opens a database that is whole, or makes what is left of it readable: SQLite notices damage only as it reads. */
function openChecked(path: string, chain: typeof APP_CHAIN, readOnly: boolean): DbHandle {
  const db = openDb({ path, readOnly })
  try {
    if (readOnly) {
      // A new database is empty; one that is only read from must have something to read.
      db.all(`SELECT 1 FROM ${chain.ledgerTable}`)
      coverUnreadableTables(db, chain)
      return db
    }
    const damaged = damagedTables(db)
    if (damaged.length > 0) throw new Error(`${path} has damaged pages in ${damaged.join(', ')}`)
    return db
  } catch (error) {
    closeDb(db)
    throw error
  }
}

/** Returns the databases as they can be used from now on. */
function migrateDatabases(db: EntityStores, paths: PathResolver): OpenedDatabases {
  const backupsDir = paths.backups
  const app = refuseForeign(runMigrations({ db: db.app, ...APP_CHAIN, backupsDir }))
  const entities = refuseForeign(runMigrations({ db: db.entities, ...ENTITY_CHAIN, backupsDir }))
  const restored = app.restoredFrom ?? entities.restoredFrom ?? null
  log.info(MAIN_EVENTS.bootPhaseOk, {
    phase: 'db-migrate',
    appApplied: app.applied.length,
    entityApplied: entities.applied.length,
    restored,
  })
  const failed = [app, entities].filter(result => result.degradedReadOnly)
  const [first] = failed
  if (!first) return db

  for (const { error } of failed) log.error('boot.migration_failed', new Error(error))
  closeDatabases(db)
  try {
    const readable = openDatabases(paths, { readOnly: true })
    enterDegradedMode(restored ? 'restored-from-backup' : 'migration-failed')
    return { ...readable, readOnlyReason: whyReadOnly({ code: 'db-migration-failed', cause: first.cause }) }
  } catch (error) {
    // Not degradable: opening read-only has just failed too, so it is not offered again.
    throw new BootFailure('db-migrate', restored ? 'db-migration-failed' : 'db-corrupt', error)
  }
}

function refuseForeign(result: MigrationResult): MigrationResult {
  if (!result.writtenByAnotherBuild) return result
  throw new BootFailure('db-migrate', 'db-schema-unknown', new Error(result.error))
}
