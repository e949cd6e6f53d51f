import type { TaskSearchHit } from '../../shared/tasks.ts'
import { optInt, optText, reqInt, reqText } from './columns.ts'
import { type DbHandle, transaction } from './handle.ts'
import { pageLimit } from './list-query.ts'

export type ArchiveState = 'active' | 'archived' | 'all'

const MAX_QUERY_WORDS = 16

/**
 * Every word must occur, and the last may be the start of a longer one. Each word is quoted, so nothing a
 * person types can act as an operator. Undefined when the text holds no word.
 */
export function toMatchQuery(text: string): string | undefined {
  const words = text.split(/[^\p{L}\p{N}_]+/u).filter(word => word !== '')
  if (words.length === 0) return undefined
  const phrases = words.slice(0, MAX_QUERY_WORDS).map(word => `"${word}"`)
  return `${phrases.join(' AND ')}*`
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
  const match = toMatchQuery(query)
  const most = pageLimit(limit, 50)
  const rows = match === undefined ? latestTasks(db, state, most) : rankedTasks(db, match, state, most)
  return rows.map(row => ({
    conversationId: reqText(row, 'id'),
    title: optText(row, 'title') ?? 'Untitled task',
    // Whoever marks the matches does it with these two; a message may hold them by itself.
    snippet: reqText(row, 'snippet').replaceAll('\u0002', '').replaceAll('\u0003', ''),
    archived: optInt(row, 'archived_at') !== null,
    lastActivityAt: reqInt(row, 'updated_at'),
  }))
}

function latestTasks(db: DbHandle, state: ArchiveState, most: number) {
  return db.all(
    `SELECT id, title, '' AS snippet, archived_at, updated_at FROM conversations AS task
     WHERE ${archiveWhere(state, 'task')} ORDER BY updated_at DESC LIMIT ?`,
    most,
  )
}

/**
 * A common word matches most messages, yet the best few hundred nearly always fill the list: the others are
 * looked at only when they did not.
 */
function rankedTasks(db: DbHandle, match: string, state: ArchiveState, most: number) {
  const search = db.prepare(RANKED_TASKS[state])
  const rows = search.all(match, 300, match, most, match)
  return rows.length < most ? search.all(match, -1, match, most, match) : rows
}

const rankedTasksSql = (state: ArchiveState): string => `
  WITH found AS MATERIALIZED (
    SELECT rowid AS message, rank AS score FROM messages_fts WHERE messages_fts MATCH ? ORDER BY rank LIMIT ?
  ),
  hits AS (
    SELECT conversation_id, NULL AS message, 0 AS priority, rank AS score
    FROM conversations_fts WHERE conversations_fts MATCH ?
    UNION ALL
    SELECT conversation_id, message, 1, score FROM found JOIN messages ON messages.rowid = message
  ),
  ranked AS (
    SELECT *, row_number() OVER (PARTITION BY conversation_id ORDER BY priority, score) AS place FROM hits
  ),
  best AS MATERIALIZED (
    SELECT id, title, archived_at, updated_at, message, priority, score
    -- CROSS fixes the order: SQLite would rather walk through all tasks than look up the found ones.
    FROM ranked CROSS JOIN conversations AS task ON id = conversation_id
    WHERE place = 1 AND ${archiveWhere(state, 'task')}
    ORDER BY priority, score, updated_at DESC LIMIT ?
  ),
  -- One pass over the matches: a lookup by row would gather those of the last word's prefix each time.
  excerpts AS MATERIALIZED (
    SELECT rowid AS message, snippet(messages_fts, 0, '', '', '…', 24) AS snippet
    FROM messages_fts WHERE messages_fts MATCH ? AND +rowid IN (SELECT message FROM best)
  )
  SELECT id, title, archived_at, updated_at, coalesce(snippet, '') AS snippet
  FROM best LEFT JOIN excerpts USING (message)
  ORDER BY priority, score, updated_at DESC`

const RANKED_TASKS = {
  active: rankedTasksSql('active'),
  archived: rankedTasksSql('archived'),
  all: rankedTasksSql('all'),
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

/** The triggers remove a message's row with it; this takes what may have outlived its message. */
export function deleteMessagesFtsForConversation(db: DbHandle, conversationId: string): number {
  return db.prepare('DELETE FROM messages_fts WHERE conversation_id = ?').run(conversationId).changes
}
