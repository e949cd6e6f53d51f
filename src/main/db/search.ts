import type { TaskSearchHit } from '../../shared/tasks/tasks.ts'
import { optInt, optText, reqInt, reqText } from './sqlite/columns.ts'
import { type DbHandle, transaction } from './sqlite/handle.ts'
import { pageLimit } from './sqlite/list-query.ts'

export type ArchiveState = 'active' | 'archived' | 'all'

const MAX_QUERY_WORDS = 16
/** Scripts without spaces between words. The index takes a phrase of theirs for one word, and finds only its beginning. */
const UNSPACED =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}]/u

/** Names copied from a file manager may hold their accents as characters of their own, which are composed here. */
export const wordsOf = (text: string): string[] =>
  // Marks belong to the word: a Hindi one would fall apart at its vowel signs.
  text.normalize('NFC').match(/[\p{L}\p{N}_][\p{L}\p{M}\p{N}_]*/gu) ?? []

/**
 * Every word must occur, and the last may be the start of a longer one. Each word is quoted, so nothing a
 * person types can act as an operator. Undefined when the text holds no word.
 * @internal Exported for tests.
 */
export function toMatchQuery(text: string): string | undefined {
  const phrases = wordsOf(text)
    .slice(0, MAX_QUERY_WORDS)
    .map(word => `"${word}"`)
  return phrases.length > 0 ? `${phrases.join(' AND ')}*` : undefined
}

export function archiveWhere(state: ArchiveState, table: string): string {
  if (state === 'active') return `${table}.archived_at IS NULL`
  return state === 'archived' ? `${table}.archived_at IS NOT NULL` : 'TRUE'
}

/** Finds tasks by their titles first, then by their messages; without a word to look for, the latest tasks. */
export function searchConversations(
  db: DbHandle,
  query: string,
  state: ArchiveState = 'active',
  limit = 20,
): TaskSearchHit[] {
  return foundTasks(db, query, state, pageLimit(limit, 50)).map(row => ({
    conversationId: reqText(row, 'id'),
    title: optText(row, 'title') ?? 'Untitled task',
    // A snippet carries no match marks (STX and ETX), not even those that a message itself holds.
    snippet: reqText(row, 'snippet').replaceAll('\u0002', '').replaceAll('\u0003', ''),
    archived: optInt(row, 'archived_at') !== null,
    lastActivityAt: reqInt(row, 'updated_at'),
  }))
}

function foundTasks(db: DbHandle, query: string, state: ArchiveState, most: number) {
  const unspaced: string[] = []
  const spaced = query.normalize('NFC').replace(/[\p{L}\p{M}\p{N}_]+/gu, word => {
    if (!UNSPACED.test(word)) return word
    unspaced.push(word)
    return ' '
  })
  const match = toMatchQuery(spaced)
  if (unspaced.length > 0) return containingTasks(db, unspaced, match, state, most)
  return match === undefined ? latestTasks(db, state, most) : matchingTasks(db, match, state, most)
}

/**
 * Tasks with a text, the title or a message, that contains all the parts and also matches, if there is something to
 * match. It reads every message. The parts hold no wildcard but "_", which also stands for itself.
 */
function containingTasks(
  db: DbHandle,
  parts: string[],
  match: string | undefined,
  state: ArchiveState,
  most: number,
) {
  const wanted = [JSON.stringify(parts), ...(match === undefined ? [] : [match])]
  const isWanted = (index: string, text: string) =>
    `NOT EXISTS (SELECT 1 FROM json_each(?) WHERE ${text} NOT LIKE '%' || value || '%')
     ${match === undefined ? '' : `AND ${index} MATCH ?`}`
  return db.all(
    `WITH found AS (
       SELECT conversation_id, 0 AS message FROM conversations_fts WHERE ${isWanted('conversations_fts', 'title')}
       UNION ALL
       SELECT conversation_id, rowid FROM messages_fts WHERE ${isWanted('messages_fts', 'body')}
     ),
     firsts AS (SELECT conversation_id, min(message) AS message FROM found GROUP BY conversation_id)
     SELECT id, title, archived_at, updated_at, coalesce((
       SELECT iif(place > 30, '…', '') || substr(body, max(1, place - 29), 100)
       FROM (SELECT body, instr(body, ?) AS place FROM messages_fts WHERE rowid = message)
     ), '') AS snippet
     FROM firsts CROSS JOIN conversations AS task ON id = conversation_id
     WHERE ${archiveWhere(state, 'task')} ORDER BY message > 0, updated_at DESC LIMIT ?`,
    ...wanted,
    ...wanted,
    parts[0] ?? '',
    most,
  )
}

function latestTasks(db: DbHandle, state: ArchiveState, most: number) {
  return db.all(
    `SELECT id, title, '' AS snippet, archived_at, updated_at FROM conversations AS task
     WHERE ${archiveWhere(state, 'task')} ORDER BY updated_at DESC LIMIT ?`,
    most,
  )
}

function matchingTasks(db: DbHandle, match: string, state: ArchiveState, most: number) {
  const titled = titledTasks(db, match, state, most)
  // Message hits rank below all title hits, so the slow search of messages is skipped when titles fill the list.
  if (titled.length === most) return titled
  return [...titled, ...mentioningTasks(db, match, state, most - titled.length)]
}

function titledTasks(db: DbHandle, match: string, state: ArchiveState, most: number) {
  return db.all(
    `SELECT id, task.title, '' AS snippet, archived_at, updated_at
     FROM conversations_fts CROSS JOIN conversations AS task ON task.rowid = conversations_fts.rowid
     WHERE conversations_fts MATCH ? AND ${archiveWhere(state, 'task')}
     ORDER BY bm25(conversations_fts), updated_at DESC LIMIT ?`,
    match,
    most,
  )
}

/** Tasks whose messages match, but not their title. CROSS fixes the order, or SQLite would walk through all tasks. */
function mentioningTasks(db: DbHandle, match: string, state: ArchiveState, most: number) {
  return db.all(
    `WITH found AS MATERIALIZED (
       SELECT rowid AS message, bm25(messages_fts) AS score FROM messages_fts WHERE messages_fts MATCH ?
     ),
     -- Beside min(), the other columns are those of the message with that score; the least is the best.
     mentions AS MATERIALIZED (
       SELECT conversation_id, message, min(score) AS score
       FROM found CROSS JOIN messages ON messages.rowid = message GROUP BY conversation_id
     ),
     best AS MATERIALIZED (
       SELECT id, title, archived_at, updated_at, message, score
       FROM mentions CROSS JOIN conversations AS task ON id = conversation_id
       WHERE ${archiveWhere(state, 'task')}
         AND task.rowid NOT IN (SELECT rowid FROM conversations_fts WHERE conversations_fts MATCH ?)
       ORDER BY score, updated_at DESC LIMIT ?
     )
     SELECT id, title, snippet(messages_fts, 0, '', '', '…', 24) AS snippet, archived_at, updated_at
     -- One pass over the matches: a lookup by row would gather those of the last word's prefix each time.
     FROM messages_fts CROSS JOIN best ON message = +messages_fts.rowid
     WHERE messages_fts MATCH ? ORDER BY score, updated_at DESC`,
    match,
    match,
    most,
    match,
  )
}

/** The paths of the matching facts, best first. */
export function searchMemory(db: DbHandle, query: string, limit = 20): string[] {
  const match = toMatchQuery(query)
  if (match === undefined) return []
  return db
    .all(
      'SELECT path FROM memory_fts WHERE memory_fts MATCH ? ORDER BY rank LIMIT ?',
      match,
      pageLimit(limit, 200),
    )
    .map(row => reqText(row, 'path'))
}

export function indexMemoryDoc(db: DbHandle, path: string, body: string): void {
  removeMemoryDoc(db, path)
  db.prepare('INSERT INTO memory_fts (body, path) VALUES (?, ?)').run(body, path)
}

export function removeMemoryDoc(db: DbHandle, path: string): void {
  db.prepare('DELETE FROM memory_fts WHERE path = ?').run(path)
}

export function rebuildMemoryFts(db: DbHandle, facts: readonly { path: string; body: string }[]): number {
  transaction(db, () => {
    db.exec('DELETE FROM memory_fts')
    const insert = db.prepare('INSERT INTO memory_fts (body, path) VALUES (?, ?)')
    for (const { path, body } of facts) insert.run(body, path)
  })
  return facts.length
}

/**
 * The triggers remove a message's row with it; this takes what may have outlived its message. Finding that takes reading
 * the whole search index, so the rows are counted first.
 */
export function deleteMessagesFtsForConversation(db: DbHandle, conversationId: string): number {
  const counted = db
    .prepare(
      `SELECT (SELECT count(*) FROM messages_fts_docsize) > (SELECT count(*) FROM messages) AS has_surplus`,
    )
    .get()
  if (!counted?.has_surplus) return 0
  return db.prepare('DELETE FROM messages_fts WHERE conversation_id = ?').run(conversationId).changes
}
