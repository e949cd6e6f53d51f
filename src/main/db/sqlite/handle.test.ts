import { mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { closeDb, openDb, transaction } from './handle.ts'

let folder: string
let path: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-db-'))
  path = join(folder, 'a.sqlite')
})
afterEach(() => rmSync(folder, { recursive: true }))

const pragma = (db: ReturnType<typeof openDb>, name: string) =>
  Object.values(db.all(`PRAGMA ${name}`)[0] ?? {})[0]

test('a writable database is private, keeps a log ahead of the file and enforces references', () => {
  const db = openDb({ path })
  // This first write also brings the -wal and -shm files into being, which the next line inspects.
  db.exec('CREATE TABLE notes (id INTEGER PRIMARY KEY, text TEXT)')
  // The mask drops the file type bits. What remains, 0o600, is read and write for the owner alone.
  for (const file of [path, `${path}-wal`, `${path}-shm`]) expect(statSync(file).mode & 0o777).toBe(0o600)
  expect(
    ['journal_mode', 'synchronous', 'foreign_keys', 'busy_timeout'].map(name => pragma(db, name)),
  ).toEqual(['wal', 1, 1, 10_000])
  // SQLite can be built to take a double-quoted name that matches no column as a string; the error
  // shows that this is off.
  expect(() => db.all('SELECT "text that is no column"')).toThrow('no such column')
  closeDb(db)
})

test('a statement answers for the values it is given, and for nothing else', () => {
  const db = openDb({ path: ':memory:' })
  db.exec('CREATE TABLE notes (id INTEGER PRIMARY KEY, text TEXT)')
  const insert = db.prepare('INSERT INTO notes (text) VALUES (?)')
  expect(insert.run('one')).toEqual({ changes: 1, lastInsertRowid: 1 })
  expect(insert.run(null)).toEqual({ changes: 1, lastInsertRowid: 2 })
  const byId = db.prepare('SELECT text FROM notes WHERE id = ?')
  // A row whose text is NULL and a missing row stay distinct: the first is an object, the second
  // undefined.
  expect([byId.get(1), byId.get(2), byId.get(3)]).toEqual([{ text: 'one' }, { text: null }, undefined])
  // As it arrives from outside, past the types.
  const list = JSON.parse('["one"]')
  expect(() => db.all('SELECT * FROM notes WHERE text = ?', list)).toThrow(TypeError)
})

test('a group of writes stays whole or leaves no trace', () => {
  const db = openDb({ path: ':memory:' })
  db.exec('CREATE TABLE notes (text TEXT)')
  const add = (text: string) => db.prepare('INSERT INTO notes VALUES (?)').run(text)
  const failure = new Error('changed my mind')
  expect(() =>
    transaction(db, () => {
      add('lost')
      throw failure
    }),
  ).toThrow(failure)
  // The inner BEGIN runs before the inner `try`, so its failure travels to the outer call, which
  // rolls back. That is why the next line can begin a transaction again.
  expect(() => transaction(db, () => transaction(db, () => add('nested')))).toThrow('within a transaction')
  expect(transaction(db, () => add('kept').changes)).toBe(1)
  expect(db.all('SELECT text FROM notes')).toEqual([{ text: 'kept' }])
})

test('closing empties the log, ends every use of the handle and may be repeated', () => {
  const db = openDb({ path })
  db.exec('CREATE TABLE notes (text TEXT)')
  const statement = db.prepare('SELECT * FROM notes')
  closeDb(db)
  // The first call removed the closer of this handle from the map, so the second finds nothing to
  // run.
  closeDb(db)
  expect(db.closed).toBe(true)
  // SQLite deletes the log when the last connection to the file closes. With `throwIfNoEntry:
  // false` a missing file gives undefined instead of an error.
  expect(statSync(`${path}-wal`, { throwIfNoEntry: false })).toBeUndefined()
  expect(() => statement.all()).toThrow()
  expect(() => db.prepare('SELECT * FROM notes')).toThrow()
  expect(() => db.exec('SELECT 1')).toThrow()
})

test('a read-only handle reads and refuses to write', () => {
  // A read-only open does not create the file, so it fails until a writer has made one.
  expect(() => openDb({ path, readOnly: true })).toThrow()
  const writer = openDb({ path })
  writer.exec('CREATE TABLE notes (text TEXT)')
  closeDb(writer)
  const reader = openDb({ path, readOnly: true })
  expect(reader.all('SELECT * FROM notes')).toEqual([])
  expect(() => reader.exec("INSERT INTO notes VALUES ('x')")).toThrow('readonly')
  closeDb(reader)
})

test('a file that is no database does not open for writing', () => {
  // The text comes to 480 bytes, more than the 100-byte header of a SQLite file.
  writeFileSync(path, 'no database at all, and long enough for a header'.repeat(10))
  expect(() => openDb({ path })).toThrow('not a database')
})
