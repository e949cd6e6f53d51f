import { LOCAL_AGENT_ID, now, uuidv7 } from '../../../shared/identifiers.ts'
import { EFFORT_LEVELS, type EffortLevel, type ModelTier } from '../../../shared/model-routes.ts'
import { THREAD_KINDS, type ThreadKind } from '../../../shared/tasks/tasks.ts'
import { archiveWhere } from '../search.ts'
import { boolValue, optEnum, optInt, optText, reqBool, reqEnum, reqInt, reqText } from '../sqlite/columns.ts'
import type { DbHandle, Row } from '../sqlite/handle.ts'
import { pageLimit, whereGiven } from '../sqlite/list-query.ts'
import { insertRow } from '../sqlite/write-row.ts'

/** The tiers that a task can be stored with. */
export const MODEL_ALIASES = ['lite', 'auto', 'pro'] as const satisfies readonly ModelTier[]
export type ModelAlias = (typeof MODEL_ALIASES)[number]

/** The main process's own view of a daemon thread; the daemon keeps its turns and items. */
export interface ThreadRecord {
  id: string
  name: string | null
  kind: ThreadKind
  path: string
  projectId: string | null
  memoryThreadId: string | null
  attended: boolean
  modelAlias: ModelAlias | null
  effort: EffortLevel | null
  cwd: string
  read: boolean
  pinnedAt: number | null
  archivedAt: number | null
  lastUserMessageAt: number
  totalInputTokens: number
  totalOutputTokens: number
  totalCostMicroUsd: number
  /** The task in which the person has to go on before this one starts anything by itself. */
  restsWith: string | null
  createdAt: number
  updatedAt: number
}

export interface ThreadInput {
  id?: string
  name?: string | null
  kind?: ThreadKind
  path?: string
  projectId?: string | null
  attended?: boolean
  modelAlias?: ModelAlias | null
  effort?: EffortLevel | null
  cwd: string
  lastUserMessageAt?: number
}

export function insertThreadRow(db: DbHandle, input: ThreadInput, at = now()): ThreadRecord {
  const { id = uuidv7(at), kind = 'user', attended = false } = input
  insertRow(db, 'threads', {
    id,
    name: input.name ?? null,
    kind,
    path: input.path ?? `threads/${id}`,
    project_id: input.projectId ?? null,
    // Nobody watches the other kinds, and the table refuses them as attended.
    attended: boolValue(attended && (kind === 'user' || kind === 'eval')),
    model_alias: input.modelAlias ?? null,
    effort: input.effort ?? null,
    cwd: input.cwd,
    last_user_message_at: input.lastUserMessageAt ?? at,
    created_at: at,
    updated_at: at,
  })
  const thread = getThread(db, id)
  if (!thread) throw new Error(`threads: ${id} vanished immediately after insert`)
  return thread
}

export function getThread(db: DbHandle, id: string): ThreadRecord | undefined {
  const row = db.prepare('SELECT * FROM threads WHERE id = ?').get(id)
  return row && toThread(row)
}

/**
 * The thread through which an entity takes part in a task.
 * @internal Exported for tests.
 */
export function getThreadForMember(
  db: DbHandle,
  conversationId: string,
  entityId: string,
): ThreadRecord | undefined {
  const row = db
    .prepare(
      `SELECT threads.* FROM threads JOIN conversation_members ON thread_id = threads.id
       WHERE conversation_id = ? AND entity_id = ?`,
    )
    .get(conversationId, entityId)
  return row && toThread(row)
}

/** The thread in which a task's work is done. */
export const threadForConversation = (db: DbHandle, conversationId: string): ThreadRecord | undefined =>
  getThreadForMember(db, conversationId, LOCAL_AGENT_ID)

export const unattendedThreadIds = (db: DbHandle): string[] =>
  db.all('SELECT id FROM threads WHERE attended = 0').map(row => reqText(row, 'id'))

/** The working folders that the person chose: of the tasks they started, archived ones too, and of saved tasks. */
export const foldersChosenByPerson = (db: DbHandle): string[] =>
  db
    .all(
      `SELECT cwd FROM threads
       JOIN conversation_members ON thread_id = threads.id
       JOIN conversations ON conversations.id = conversation_id
       WHERE delegation_depth = 0
       UNION SELECT workspace_path FROM saved_tasks WHERE workspace_path IS NOT NULL`,
    )
    .map(row => reqText(row, 'cwd'))

/** The folders of all tasks. */
export const workingFolders = (db: DbHandle): string[] =>
  db.all('SELECT DISTINCT cwd FROM threads').map(row => reqText(row, 'cwd'))

export const moveThreads = (db: DbHandle, from: string, to: string): void =>
  void db.prepare('UPDATE threads SET cwd = ? WHERE cwd = ?').run(to, from)

export interface ThreadFilter {
  kind?: ThreadKind | null
  projectId?: string | null
  includeArchived?: boolean
  updatedBefore?: number
  limit?: number
}

/** Pinned threads first, the newest pin leading, then the latest updated. */
export function listThreads(db: DbHandle, filter: ThreadFilter = {}): ThreadRecord[] {
  const { kind, projectId, includeArchived = false, updatedBefore, limit = 100 } = filter
  const { where, values } = whereGiven({
    'kind = ?': kind,
    'project_id = ?': projectId,
    'updated_at < ?': updatedBefore,
  })
  return db
    .all(
      `SELECT * FROM threads WHERE ${where} AND ${archiveWhere(includeArchived ? 'all' : 'active', 'threads')}
       ORDER BY pinned_at DESC, updated_at DESC LIMIT ?`,
      ...values,
      pageLimit(limit, 1000),
    )
    .map(toThread)
}

export function addThreadUsage(
  db: DbHandle,
  id: string,
  delta: { inputTokens?: number; outputTokens?: number; costMicroUsd?: number },
  at = now(),
): void {
  const { inputTokens = 0, outputTokens = 0, costMicroUsd = 0 } = delta
  db.prepare(
    `UPDATE threads SET total_input_tokens = total_input_tokens + ?, total_output_tokens = total_output_tokens + ?,
       total_cost_micro_usd = total_cost_micro_usd + ?, updated_at = ? WHERE id = ?`,
  ).run(Math.trunc(inputTokens), Math.trunc(outputTokens), Math.trunc(costMicroUsd), at, id)
}

export function touchThread(db: DbHandle, id: string, at = now()): void {
  db.prepare('UPDATE threads SET updated_at = ? WHERE id = ?').run(at, id)
}

export function markUserMessage(db: DbHandle, id: string, at = now()): void {
  db.prepare('UPDATE threads SET last_user_message_at = ?, updated_at = ?, read = 1 WHERE id = ?').run(
    at,
    at,
    id,
  )
}

/** Fails for a thread of a kind that nobody watches. */
export function setThreadAttended(db: DbHandle, id: string, attended: boolean, at = now()): void {
  db.prepare('UPDATE threads SET attended = ?, updated_at = ? WHERE id = ?').run(boolValue(attended), at, id)
}

/** Why a task waits for the person. It shows in lists, also after a relaunch. */
export interface ThreadMarks {
  /** The sentence with which its last turn failed. */
  lastError: string | null
  /** The agent has handed the task's browser over, as for a sign-in. */
  awaitsHandBack: boolean
}

export function setThreadMarks(db: DbHandle, id: string, { lastError, awaitsHandBack }: ThreadMarks): void {
  db.prepare('UPDATE threads SET last_error = ?, awaits_hand_back = ? WHERE id = ?').run(
    lastError,
    boolValue(awaitsHandBack),
    id,
  )
}

export const markedThreads = (db: DbHandle): Map<string, ThreadMarks> =>
  new Map(
    db
      .all('SELECT * FROM threads WHERE last_error IS NOT NULL OR awaits_hand_back = 1')
      .map(row => [
        reqText(row, 'id'),
        { lastError: optText(row, 'last_error'), awaitsHandBack: reqBool(row, 'awaits_hand_back') },
      ]),
  )

/** Keeps which page the agent has handed over, so that a relaunch can open it again. */
export function setHandOverUrl(db: DbHandle, id: string, url: string): void {
  db.prepare('UPDATE threads SET hand_over_url = ? WHERE id = ?').run(url, id)
}

export function handOverUrl(db: DbHandle, id: string): string | null {
  const row = db.prepare('SELECT hand_over_url FROM threads WHERE id = ?').get(id)
  return row ? optText(row, 'hand_over_url') : null
}

const toThread = (row: Row): ThreadRecord => ({
  id: reqText(row, 'id'),
  name: optText(row, 'name'),
  kind: reqEnum(row, 'kind', THREAD_KINDS),
  path: reqText(row, 'path'),
  projectId: optText(row, 'project_id'),
  memoryThreadId: optText(row, 'memory_thread_id'),
  attended: reqBool(row, 'attended'),
  modelAlias: optEnum(row, 'model_alias', MODEL_ALIASES),
  effort: optEnum(row, 'effort', EFFORT_LEVELS),
  cwd: reqText(row, 'cwd'),
  read: reqBool(row, 'read'),
  pinnedAt: optInt(row, 'pinned_at'),
  archivedAt: optInt(row, 'archived_at'),
  lastUserMessageAt: reqInt(row, 'last_user_message_at'),
  totalInputTokens: reqInt(row, 'total_input_tokens'),
  totalOutputTokens: reqInt(row, 'total_output_tokens'),
  totalCostMicroUsd: reqInt(row, 'total_cost_micro_usd'),
  restsWith: optText(row, 'rests_with'),
  createdAt: reqInt(row, 'created_at'),
  updatedAt: reqInt(row, 'updated_at'),
})
