/*
 * Turns the app's database into archive entries: a JSON file and a Markdown transcript for a
 * conversation, a JSON file for a listed table, and the audit log as lines of JSON. Long reads go
 * in pages of `PAGE_ROWS`, and the async readers give way to the event loop between pages. Rows
 * fetched with `SELECT` in this module pass through `jsonSafe` before they are serialized, while
 * messages come ready-made from `listMessages`. A failed read ends `exportTasks`, but in
 * `exportTables` it is noted as skipped and the export goes on.
 */
import { setImmediate as yieldToEventLoop } from 'node:timers/promises'
import type { ThreadItem } from '../../../shared/daemon/thread-items.ts'
import { errMessage } from '../../../shared/err-message.ts'
import { type DbHandle, listMessages, type MessageRecord, type Row } from '../../db/index.ts'
import { isSafeId } from './entry-names.ts'
import type { ExportArchive } from './export-archive.ts'
import { markdownPieces, messagesToItems } from './transcript.ts'

/** Queries hold the main thread, so rows are read this many at a time. */
const PAGE_ROWS = 250

/** The entry, its table and the order of its rows. A table that holds credentials must never be among them. */
const EXPORTED_TABLES = [
  ['routines.json', 'saved_tasks', 'created_at'],
  ['runs.json', 'saved_task_runs', 'claimed_at'],
  ['queued-turns.json', 'queued_turns', 'created_at, id'],
  ['memory.json', 'memory_docs', 'path'],
  ['projects.json', 'projects', 'created_at'],
  ['people.json', 'entity_refs', 'id'],
  ['browser-profiles.json', 'browser_profiles', 'created_at'],
  ['widgets.json', 'widget_states', 'submitted_at, widget_key'],
  ['automations.json', 'automations', 'created_at'],
  ['automation-runs.json', 'automation_runs', 'claimed_at'],
  ['skills.json', 'skills', 'scope, name'],
  ['skill-approvals.json', 'skill_approvals', 'approved_at'],
  ['missions.json', 'mission_runs', 'wall_started_at'],
  ['mission-segments.json', 'mission_segments', 'run_id, started_at, id'],
  ['usage.json', 'usage_events', 'at, id'],
] as const

export async function exportTasks(archive: ExportArchive, db: DbHandle): Promise<void> {
  for (const conversation of await readTable(db, 'conversations', 'created_at')) {
    const id = String(conversation.id)
    // The id becomes part of two paths, so one that fails the test loses both its JSON and its
    // transcript, though a single skip is noted.
    if (!isSafeId(id)) {
      archive.skip(`conversations/${id}.json`, 'the task id cannot be written into an archive path')
      continue
    }
    const members = db
      .all('SELECT * FROM conversation_members WHERE conversation_id = ? ORDER BY joined_at', id)
      .map(jsonSafe)
    // A member whose `thread_id` is not a string adds no thread, and neither does one whose thread
    // row is gone.
    const threads = members
      .flatMap(({ thread_id }) =>
        typeof thread_id === 'string' ? db.all('SELECT * FROM threads WHERE id = ?', thread_id) : [],
      )
      .map(jsonSafe)
    const messages = await allMessages(db, id)
    await archive.addJson(`conversations/${id}.json`, { conversation, members, threads, messages })

    const { title, created_at } = conversation
    const transcript = markdownPieces(
      typeof title === 'string' && title.trim() ? title : 'Untitled task',
      typeof created_at === 'number' ? created_at : 0,
      itemsOf(messages),
    )
    await archive.addText(`conversations/${id}.md`, transcript)
  }
}

export async function exportTables(archive: ExportArchive, db: DbHandle): Promise<void> {
  async function addIfReadable(path: string, what: string, read: () => Promise<object>): Promise<void> {
    // The read finishes before anything is written, so a failing table leaves no half-made entry.
    // `skip` returns nothing, which makes `value` undefined and passes over `addJson`; an error
    // from writing is not caught here.
    const value = await read().catch(error =>
      archive.skip(path, `${what} could not be read: ${errMessage(error)}`),
    )
    if (value) await archive.addJson(path, value)
  }
  for (const [path, table, order] of EXPORTED_TABLES) {
    await addIfReadable(path, 'the table', () => readTable(db, table, order))
  }
  // The three tables form one entry, so if one of them cannot be read, the whole entry is skipped.
  await addIfReadable('shared-conversations.json', 'the tables', async () => ({
    conversations: await readTable(db, 'account_conversations', 'created_at'),
    members: await readTable(db, 'account_conversation_members', 'account_conversation_id, user_id'),
    handlers: await readTable(
      db,
      'account_conversation_handlers',
      'account_conversation_id, account_user_id',
    ),
  }))
}

export function* auditLines(db: DbHandle): Generator<string> {
  // Starts below zero so that no row is passed over, then continues after the last `seq` seen. A
  // short page ends the loop: with 500 rows the pages hold 250, 250 and 0.
  for (let after = Number.MIN_SAFE_INTEGER; ; ) {
    const rows = db.all('SELECT * FROM audit_log WHERE seq > ? ORDER BY seq LIMIT ?', after, PAGE_ROWS)
    for (const row of rows) yield `${JSON.stringify(jsonSafe(row))}\n`
    if (rows.length < PAGE_ROWS) return
    after = Number(rows.at(-1)?.seq)
  }
}

async function allMessages(db: DbHandle, conversationId: string): Promise<MessageRecord[]> {
  const messages: MessageRecord[] = []
  for (;;) {
    const page = listMessages(db, conversationId, {
      afterSequence: messages.at(-1)?.sequence ?? 0,
      limit: PAGE_ROWS,
    })
    messages.push(...page)
    if (page.length < PAGE_ROWS) return messages
    await yieldToEventLoop()
  }
}

function* itemsOf(messages: MessageRecord[]): Generator<ThreadItem> {
  for (const message of messages) yield* messagesToItems([message])
}

/** Sorts once and then fetches by row id: paging with OFFSET would sort the whole table anew for every page. */
async function readTable(db: DbHandle, table: string, order: string): Promise<Row[]> {
  // The table and order are put into the SQL as they are, so they must be constants from this
  // module, never input. An empty table gives `[]`.
  const [sorted] = db.all(
    `SELECT json_group_array(row_id) AS ids FROM (SELECT rowid AS row_id FROM ${table} ORDER BY ${order})`,
  )
  const ids: number[] = JSON.parse(String(sorted?.ids))
  // `CROSS JOIN` makes SQLite walk the ids first and look up each row by its id. `page.key` is the
  // position in the list, which keeps the sorted order. A row deleted since the sort is simply
  // absent.
  const fetch = `SELECT t.* FROM json_each(?) AS page CROSS JOIN ${table} AS t ON t.rowid = page.value ORDER BY page.key`
  const rows: Row[] = []
  for (let at = 0; at < ids.length; at += PAGE_ROWS) {
    await yieldToEventLoop()
    rows.push(...db.all(fetch, JSON.stringify(ids.slice(at, at + PAGE_ROWS))).map(jsonSafe))
  }
  return rows
}

/** Changes the row itself: bytes become base64 text. */
function jsonSafe(row: Row): Row {
  // Without this, `JSON.stringify` would write a Buffer as an object with a list of numbers.
  for (const column in row) {
    const value = row[column]
    if (Buffer.isBuffer(value)) row[column] = value.toString('base64')
  }
  return row
}
