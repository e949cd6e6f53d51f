import { mkdir, readdir, rm, stat } from 'node:fs/promises'
import { basename } from 'node:path'
import { serialQueue } from '../../../node/serial-queue.ts'
import { errMessage } from '../../../shared/err-message.ts'
import type { ArtifactKind } from '../../../shared/tasks/message-parts.ts'
import { closeDb, type DbHandle, openDb, type Row, reqText, transaction } from '../../db/index.ts'
import { createLogger } from '../../log/index.ts'
import { type ArtifactRecord, blobsNamedBy } from './artifact-record.ts'

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS records (
    id TEXT PRIMARY KEY, conversation_id TEXT, kind TEXT, created_at INTEGER, json TEXT
  );
  CREATE INDEX IF NOT EXISTS records_of_task ON records (conversation_id);
  CREATE INDEX IF NOT EXISTS records_by_age ON records (kind, created_at);
  CREATE TABLE IF NOT EXISTS blobs (
    record_id TEXT REFERENCES records ON DELETE CASCADE, sha256 TEXT, PRIMARY KEY (record_id, sha256)
  );
  CREATE INDEX IF NOT EXISTS blobs_by_content ON blobs (sha256);
  CREATE TABLE IF NOT EXISTS folder (modified_at REAL);
`
const FILES_AT_ONCE = 100

const log = createLogger('artifacts')

/**
 * Answers what else would take reading every record. It holds nothing of its own: it remembers when the folder of the
 * records had last changed, and where that has become another time, it is first brought in line with the folder. An
 * index that fails, as when it is damaged or the disk is full, is deleted: the answer then comes from one in memory, and
 * the next use begins anew.
 */
export class ArtifactIndex {
  readonly #file: string
  readonly #folder: string
  readonly #readRecord: (id: string) => Promise<ArtifactRecord | undefined>
  readonly #queued = serialQueue()
  #db: DbHandle | undefined

  constructor(file: string, folder: string, readRecord: (id: string) => Promise<ArtifactRecord | undefined>) {
    this.#file = file
    this.#folder = folder
    this.#readRecord = readRecord
  }

  /** The newest first. */
  latest(kind: ArtifactKind, limit: number): Promise<ArtifactRecord[]> {
    return this.#ask(db =>
      db
        .all('SELECT json FROM records WHERE kind = ? ORDER BY created_at DESC LIMIT ?', kind, limit)
        .map(toRecord),
    )
  }

  /** By the ids under which they are filed. */
  ofTask(conversationId: string): Promise<Map<string, ArtifactRecord>> {
    return this.#ask(
      db =>
        new Map(
          db
            .all('SELECT id, json FROM records WHERE conversation_id = ?', conversationId)
            .map(row => [reqText(row, 'id'), toRecord(row)]),
        ),
    )
  }

  /** Which of these blobs no record names. Undefined while a record cannot be read: it may name any. */
  unnamedAmong(blobs: readonly string[]): Promise<string[] | undefined> {
    return this.#ask((db, isWhole) => {
      if (!isWhole) return undefined
      const unnamed = 'SELECT DISTINCT value FROM json_each(?) WHERE value NOT IN (SELECT sha256 FROM blobs)'
      return db.all(unnamed, JSON.stringify(blobs)).map(row => reqText(row, 'value'))
    })
  }

  /** `write` puts the record into its folder. */
  put(record: ArtifactRecord, write: () => Promise<void>): Promise<void> {
    return this.#follow(db => putRecord(db, record.ref.id, record), write)
  }

  /** `removeFiles` takes these records out of their folder. */
  remove(ids: Iterable<string>, removeFiles: () => Promise<void>): Promise<void> {
    return this.#follow(db => {
      for (const id of ids) db.prepare('DELETE FROM records WHERE id = ?').run(id)
    }, removeFiles)
  }

  /** A later use opens it again. */
  close(): Promise<void> {
    return this.#queued(async () => this.#closeDb())
  }

  #closeDb(): void {
    if (this.#db) closeDb(this.#db)
    this.#db = undefined
  }

  /**
   * Changes the index and then the folder. In between the index does not know the folder's time, so that a change which
   * is cut short, or fails, has the folder looked through.
   */
  #follow(change: (db: DbHandle) => void, changeFolder: () => Promise<void>): Promise<void> {
    return this.#queued(async () => {
      const before = await this.#tryIndex(async db => {
        const isCurrent = await this.#isCurrent(db)
        transaction(db, () => {
          db.prepare('DELETE FROM folder').run()
          change(db)
        })
        return isCurrent
      })
      await changeFolder()
      if (before?.result) await this.#tryIndex(async db => noteFolder(db, await this.#modifiedAt()))
    })
  }

  #ask<T>(question: (db: DbHandle, isWhole: boolean) => T): Promise<T> {
    const answer = async (db: DbHandle) => question(db, await this.#refresh(db))
    return this.#queued(async () => {
      await mkdir(this.#folder, { recursive: true, mode: 0o700 })
      const answered = await this.#tryIndex(answer)
      if (answered) return answered.result
      const inMemory = openIndex(':memory:')
      try {
        return await answer(inMemory)
      } finally {
        closeDb(inMemory)
      }
    })
  }

  async #tryIndex<T>(work: (db: DbHandle) => Promise<T>): Promise<{ result: T } | undefined> {
    try {
      this.#db ??= openIndex(this.#file)
      return { result: await work(this.#db) }
    } catch (error) {
      log.warn('artifacts.index_failed', { message: errMessage(error) })
      this.#closeDb()
      // One that cannot be deleted fails again, and is deleted then.
      for (const suffix of ['', '-wal', '-shm'])
        await rm(this.#file + suffix, { force: true }).catch(() => {})
      return undefined
    }
  }

  /** Returns whether the index now holds every record. */
  async #refresh(db: DbHandle): Promise<boolean> {
    if (await this.#isCurrent(db)) return true
    const modifiedAt = await this.#modifiedAt()
    const names = (await readdir(this.#folder)).filter(name => name.endsWith('.json'))
    const ids = JSON.stringify(names.map(name => basename(name, '.json')))
    db.prepare('DELETE FROM records WHERE id NOT IN (SELECT value FROM json_each(?))').run(ids)
    const added = db
      .all('SELECT value FROM json_each(?) WHERE value NOT IN (SELECT id FROM records)', ids)
      .map(row => reqText(row, 'value'))
    let unreadable = 0
    for (let at = 0; at < added.length; at += FILES_AT_ONCE) {
      const page = added.slice(at, at + FILES_AT_ONCE)
      const records = await Promise.all(page.map(async id => ({ id, record: await this.#readRecord(id) })))
      transaction(db, () => {
        for (const { id, record } of records) {
          if (record) putRecord(db, id, record)
          else unreadable++
        }
      })
    }
    if (unreadable > 0) log.warn('artifacts.records_unreadable', { unreadable })
    else noteFolder(db, modifiedAt)
    return unreadable === 0
  }

  async #isCurrent(db: DbHandle): Promise<boolean> {
    const known = db.prepare('SELECT modified_at FROM folder').get()?.modified_at
    return known === (await this.#modifiedAt())
  }

  async #modifiedAt(): Promise<number> {
    return (await stat(this.#folder)).mtimeMs
  }
}

function openIndex(path: string): DbHandle {
  const db = openDb({ path })
  try {
    // Otherwise the names of deleted files could still be read in the index.
    db.exec('PRAGMA secure_delete = ON')
    db.exec(SCHEMA)
    return db
  } catch (error) {
    closeDb(db)
    throw error
  }
}

function noteFolder(db: DbHandle, modifiedAt: number): void {
  db.prepare('INSERT OR REPLACE INTO folder (rowid, modified_at) VALUES (1, ?)').run(modifiedAt)
}

function putRecord(db: DbHandle, id: string, record: ArtifactRecord): void {
  const { conversationId, ref, createdAt } = record
  db.prepare('INSERT OR REPLACE INTO records VALUES (?, ?, ?, ?, ?)').run(
    id,
    conversationId,
    ref.kind,
    createdAt,
    JSON.stringify(record),
  )
  const name = db.prepare('INSERT OR IGNORE INTO blobs VALUES (?, ?)')
  for (const sha256 of blobsNamedBy(record)) name.run(id, sha256)
}

const toRecord = (row: Row): ArtifactRecord => JSON.parse(reqText(row, 'json'))
