import { closeSync, openSync } from 'node:fs'
import Database from 'better-sqlite3'

export type SqlValue = null | number | string
export type Row = Record<string, unknown>

export interface Statement {
  all(...parameters: SqlValue[]): Row[]
  get(...parameters: SqlValue[]): Row | undefined
  run(...parameters: SqlValue[]): { changes: number; lastInsertRowid: number }
}

/** One open database. Whoever holds it can run statements; only `closeDb` can close it. */
export interface DbHandle {
  /** ":memory:" for a database without a file. */
  readonly path: string
  readonly readOnly: boolean
  readonly closed: boolean
  /** Whether a statement has met a damaged page. */
  readonly damaged: boolean
  /** Runs every statement of a script. */
  exec(sql: string): void
  all(sql: string, ...parameters: SqlValue[]): Row[]
  /** Statements are kept for each text until the database closes, so texts should be constant. */
  prepare(sql: string): Statement
}

export interface OpenOptions {
  path: string
  readOnly?: boolean
  /** How long a statement waits while another connection holds the lock. */
  busyTimeoutMs?: number
}

const closers = new WeakMap<DbHandle, () => void>()

export function openDb({ path, readOnly = false, busyTimeoutMs = 10_000 }: OpenOptions): DbHandle {
  // The file is made here because SQLite would let others read it; the -wal and -shm files inherit the mode.
  if (!readOnly && path !== ':memory:') closeSync(openSync(path, 'a', 0o600))

  const timeout = Math.trunc(busyTimeoutMs)
  const connection = readOnly ? connectReader(path, timeout) : new Database(path, { timeout })
  try {
    if (!readOnly) connection.pragma('journal_mode = WAL')
    connection.pragma('foreign_keys = ON')
    if (!readOnly) connection.pragma('synchronous = NORMAL')
  } catch (error) {
    connection.close()
    throw error
  }

  let damaged = false
  const noticingDamage = <T>(work: () => T): T => {
    try {
      return work()
    } catch (error) {
      damaged ||= String((error as { code?: unknown }).code).startsWith('SQLITE_CORRUPT')
      throw error
    }
  }
  const statements = new Map<string, Statement>()
  const prepare = (sql: string): Statement => {
    let statement = statements.get(sql)
    if (!statement) {
      statement = bindingPlainValues(connection.prepare<SqlValue[], Row>(sql), noticingDamage)
      statements.set(sql, statement)
    }
    return statement
  }
  const handle: DbHandle = {
    path,
    readOnly,
    get closed() {
      return !connection.open
    },
    get damaged() {
      return damaged
    },
    exec(sql) {
      noticingDamage(() => connection.exec(sql))
    },
    all: (sql, ...parameters) => prepare(sql).all(...parameters),
    prepare,
  }
  closers.set(handle, () => {
    if (!readOnly) {
      try {
        connection.pragma('wal_checkpoint(TRUNCATE)')
      } catch {
        // The checkpoint failed; the write-ahead log stays beside the file and is replayed at the next start.
      }
    }
    statements.clear()
    connection.close()
  })
  return handle
}

/**
 * In WAL mode even a reader must create the "-shm" file, which fails on a full disk. A connection with an
 * exclusive lock does without it.
 */
function connectReader(path: string, timeout: number): Database.Database {
  const reader = new Database(path, { readonly: true, timeout })
  // Otherwise SQLite reads nothing of a file that has lost its end.
  reader.unsafeMode()
  reader.pragma('writable_schema = ON')
  try {
    reader.prepare('SELECT 1 FROM sqlite_schema').get()
    return reader
  } catch (error) {
    reader.close()
    if ((error as { code?: unknown }).code !== 'SQLITE_IOERR_SHMSIZE') throw error
  }
  const owner = new Database(path, { fileMustExist: true, timeout })
  owner.pragma('locking_mode = EXCLUSIVE')
  owner.pragma('query_only = ON')
  return owner
}

export function closeDb(handle: DbHandle): void {
  closers.get(handle)?.()
  closers.delete(handle)
}

/**
 * Runs `work` in one transaction. Transactions do not nest, so a function that opens one is never called
 * from inside another.
 */
export function transaction<T>(
  db: DbHandle,
  work: () => T,
  mode: 'immediate' | 'exclusive' | 'deferred' = 'immediate',
): T {
  db.prepare(`BEGIN ${mode}`).run()
  try {
    const result = work()
    db.prepare('COMMIT').run()
    return result
  } catch (error) {
    try {
      db.prepare('ROLLBACK').run()
    } catch {
      // SQLite has rolled back on its own; the caller needs the first failure.
    }
    throw error
  }
}

/** Refuses lists and objects as parameters: the library would spread them over several placeholders. */
function bindingPlainValues(
  statement: Database.Statement<SqlValue[], Row>,
  run: <T>(work: () => T) => T,
): Statement {
  const plain = (parameters: SqlValue[]): SqlValue[] => {
    const other = parameters.find(value => typeof value === 'object' && value !== null)
    if (other !== undefined) throw new TypeError('db: a parameter is neither a number, a text nor null')
    return parameters
  }
  return {
    all: (...parameters) => run(() => statement.all(...plain(parameters))),
    get: (...parameters) => run(() => statement.get(...plain(parameters))),
    run(...parameters) {
      const { changes, lastInsertRowid } = run(() => statement.run(...plain(parameters)))
      return { changes, lastInsertRowid: Number(lastInsertRowid) }
    },
  }
}
