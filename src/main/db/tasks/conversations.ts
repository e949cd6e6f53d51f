/*
 * Stores, reads and lists tasks in the `conversations` table and walks the tree that their parent
 * links form. Whole rows come back through `toConversation`, which checks their columns. The
 * setters write `updated_at` along with their own change, and the list sorts by it, so renaming or
 * archiving a task counts as activity. Nothing here opens a transaction; a caller whose writes
 * must hold together wraps them in one.
 */
import { now, uuidv7 } from '../../../shared/identifiers.ts'
import { ASSISTANT_PROFILE_IDS, type AssistantProfileId } from '../../../shared/tasks/tasks.ts'
import { archiveWhere } from '../search.ts'
import { boolValue, optEnum, optInt, optText, reqInt, reqText } from '../sqlite/columns.ts'
import type { DbHandle, Row } from '../sqlite/handle.ts'
import { pageLimit, whereGiven } from '../sqlite/list-query.ts'
import { insertRow } from '../sqlite/write-row.ts'
import { TASKS_AWAITING_PERSON } from './awaiting-person.ts'
import { MODEL_ALIASES, type ModelAlias, threadForConversation } from './threads.ts'

/**
 * The list gives the type and also decides what can be read back. Once a level is removed,
 * `toConversation` throws for rows that still store it, and `listConversations` leaves those tasks
 * out.
 */
export const CONVERSATION_EFFORTS = ['low', 'medium', 'high', 'xhigh'] as const
export type ConversationEffort = (typeof CONVERSATION_EFFORTS)[number]

/** A task. */
export interface ConversationRecord {
  id: string
  createdByEntityId: string
  organizationId: string | null
  title: string | null
  summary: string | null
  projectId: string | null
  forkedFromMessageId: string | null
  modelAlias: ModelAlias | null
  effort: ConversationEffort | null
  serviceTier: string | null
  spendCapMicroUsd: number | null
  createdAt: number
  /** The task's last activity. */
  updatedAt: number
  lastTurnCompletedAt: number | null
  /**
   * The time of the latest archiving; null again once the task is taken back.
   */
  archivedAt: number | null
  parentConversationId: string | null
  /** How many parents stand above this task. */
  delegationDepth: number
  webEnabled: boolean
  assistantProfile: AssistantProfileId
}

/**
 * Only the creator is required. `createConversation` turns an omitted field into null, 0, false or
 * 'general', and makes an id when none is given.
 */
export interface ConversationInput {
  id?: string
  createdByEntityId: string
  organizationId?: string | null
  title?: string | null
  projectId?: string | null
  forkedFromMessageId?: string | null
  modelAlias?: ModelAlias | null
  effort?: ConversationEffort | null
  serviceTier?: string | null
  spendCapMicroUsd?: number | null
  parentConversationId?: string | null
  /**
   * Stored as given, not derived from the parent: a task created with `parentConversationId` alone
   * gets 0.
   */
  delegationDepth?: number
  webEnabled?: boolean
  assistantProfile?: AssistantProfileId
}

export function createConversation(db: DbHandle, input: ConversationInput, at = now()): ConversationRecord {
  // A version 7 UUID begins with a timestamp, so passing `at` makes the id agree with
  // `created_at`.
  const { id = uuidv7(at) } = input
  insertRow(db, 'conversations', {
    id,
    created_by_entity_id: input.createdByEntityId,
    organization_id: input.organizationId ?? null,
    title: input.title ?? null,
    project_id: input.projectId ?? null,
    forked_from_message_id: input.forkedFromMessageId ?? null,
    model_alias: input.modelAlias ?? null,
    effort: input.effort ?? null,
    service_tier: input.serviceTier ?? null,
    spend_cap_micro_usd: input.spendCapMicroUsd ?? null,
    created_at: at,
    updated_at: at,
    parent_conversation_id: input.parentConversationId ?? null,
    delegation_depth: input.delegationDepth ?? 0,
    web_enabled: boolValue(input.webEnabled ?? false),
    assistant_profile: input.assistantProfile ?? 'general',
  })
  // Reading the row back returns what the database holds, including columns the insert does not
  // set, such as `summary`, and puts it through the same checks as later reads.
  const conversation = getConversation(db, id)
  if (!conversation) throw new Error(`conversations: ${id} vanished immediately after insert`)
  return conversation
}

export function getConversation(db: DbHandle, id: string): ConversationRecord | undefined {
  // An unknown id gives undefined, but a row that breaks the schema throws. `listConversations`
  // drops such a row instead.
  const row = db.prepare('SELECT * FROM conversations WHERE id = ?').get(id)
  return row && toConversation(row)
}

/** The ids of the tasks above a task, its parent first. Parent links that form a cycle end at the first repeat. */
export function ancestorsOf(db: DbHandle, id: string): string[] {
  // Gives undefined for a missing task and null for one without a parent; both end the loop below.
  const parentOf = (child: string) => getConversation(db, child)?.parentConversationId
  // The task itself goes in first, so a cycle that leads back to it also stops the walk. A set
  // keeps the order of insertion, which is the order of the result.
  const chain = new Set([id])
  // With c below b and b below a, the walk from c gathers c, b, a, and the slice leaves b, a. If a
  // pointed back to c, `has` would end the loop with the same result.
  for (let parent = parentOf(id); parent && !chain.has(parent); parent = parentOf(parent)) chain.add(parent)
  return [...chain].slice(1)
}

/** The ids of all tasks below a task. */
export const descendantsOf = (db: DbHandle, id: string): string[] =>
  db
    .all(
      `WITH RECURSIVE below (id) AS (
         SELECT id FROM conversations WHERE parent_conversation_id = ?
         UNION SELECT conversations.id FROM conversations JOIN below ON parent_conversation_id = below.id
       )
       SELECT id FROM below WHERE id <> ?`,
      id,
      id,
    )
    .map(row => reqText(row, 'id'))

/** The ids of the threads of a task and of all below it. */
export const threadIdsOfTree = (db: DbHandle, id: string): string[] =>
  [id, ...descendantsOf(db, id)].flatMap(taskId => threadForConversation(db, taskId)?.id ?? [])

export interface ConversationFilter {
  /**
   * Null filters nothing, just like an absent value; it does not select the tasks without a
   * project.
   */
  projectId?: string | null
  includeArchived?: boolean
  /** Only tasks that wait for the person, and none that is archived. */
  awaitsPerson?: boolean
  /**
   * Exclusive: a task updated at exactly this time is left out.
   */
  updatedBefore?: number
  /**
   * Brought into the range from 1 to 500; 50 when absent.
   */
  limit?: number
}

/** The latest updated first. */
export function listConversations(db: DbHandle, filter: ConversationFilter = {}): ConversationRecord[] {
  const { projectId, includeArchived = false, awaitsPerson = false, updatedBefore, limit = 50 } = filter
  // Each key is a condition with one placeholder, and `values` keeps the same order. With only a
  // project given, `where` is "TRUE AND project_id = ?"; with neither it is "TRUE", so the AND in
  // the query below always has a left side.
  const { where, values } = whereGiven({ 'project_id = ?': projectId, 'updated_at < ?': updatedBefore })
  // `TASKS_AWAITING_PERSON` already leaves out archived tasks, so `includeArchived` has no effect
  // when `awaitsPerson` is set.
  const state = awaitsPerson
    ? `id IN (${TASKS_AWAITING_PERSON})`
    : archiveWhere(includeArchived ? 'all' : 'active', 'conversations')
  return db
    .all(
      `SELECT * FROM conversations WHERE ${where} AND ${state}
       ORDER BY updated_at DESC LIMIT ?`,
      ...values,
      pageLimit(limit, 500),
    )
    .flatMap(row => {
      // The limit has been applied by now, so a dropped row makes the list shorter and is not
      // replaced by the next task.
      try {
        return toConversation(row)
      } catch {
        return [] // A damaged row must not hide all others.
      }
    })
}

/**
 * An id without a task changes nothing and raises no error; the two functions below behave the
 * same way.
 */
export function setConversationTitle(db: DbHandle, id: string, title: string, at = now()): void {
  db.prepare('UPDATE conversations SET title = ?, updated_at = ? WHERE id = ?').run(title, at, id)
}

/**
 * Archiving a task that is archived already moves its `archived_at` to the new time. Taking it
 * back writes null there but still sets `updated_at`.
 */
export function setConversationArchived(db: DbHandle, id: string, archived: boolean, at = now()): void {
  db.prepare('UPDATE conversations SET archived_at = ?, updated_at = ? WHERE id = ?').run(
    archived ? at : null,
    at,
    id,
  )
}

/**
 * Both columns get the same time here. A later rename moves `updated_at` on and leaves
 * `last_turn_completed_at` alone.
 */
export function markTurnCompleted(db: DbHandle, id: string, at = now()): void {
  db.prepare('UPDATE conversations SET last_turn_completed_at = ?, updated_at = ? WHERE id = ?').run(
    at,
    at,
    id,
  )
}

/**
 * NULL in a `req` column throws. Depth, web access and profile read NULL as 0, false and
 * 'general', yet a value of the wrong type or an unknown profile still throws. Web access is on
 * only for exactly 1, whereas `reqBool` would take any number but 0.
 */
const toConversation = (row: Row): ConversationRecord => ({
  id: reqText(row, 'id'),
  createdByEntityId: reqText(row, 'created_by_entity_id'),
  organizationId: optText(row, 'organization_id'),
  title: optText(row, 'title'),
  summary: optText(row, 'summary'),
  projectId: optText(row, 'project_id'),
  forkedFromMessageId: optText(row, 'forked_from_message_id'),
  modelAlias: optEnum(row, 'model_alias', MODEL_ALIASES),
  effort: optEnum(row, 'effort', CONVERSATION_EFFORTS),
  serviceTier: optText(row, 'service_tier'),
  spendCapMicroUsd: optInt(row, 'spend_cap_micro_usd'),
  createdAt: reqInt(row, 'created_at'),
  updatedAt: reqInt(row, 'updated_at'),
  lastTurnCompletedAt: optInt(row, 'last_turn_completed_at'),
  archivedAt: optInt(row, 'archived_at'),
  parentConversationId: optText(row, 'parent_conversation_id'),
  delegationDepth: optInt(row, 'delegation_depth') ?? 0,
  webEnabled: optInt(row, 'web_enabled') === 1,
  assistantProfile: optEnum(row, 'assistant_profile', ASSISTANT_PROFILE_IDS) ?? 'general',
})
