/*
 * Stores agents and people as rows of one table and reads them back as typed records. Both kinds
 * of write fill in every column and pass through writeEntity, which writes the entity's own
 * database first, then its mirror row in the app database, and answers with the row as read back.
 * What a repeated write keeps is settled in two places: the upsert holds on to the kind and the
 * creation time, and upsertPerson carries the star and sidebar place over by hand.
 */
import { now, uuidv7 } from '../../shared/identifiers.ts'
import {
  boolValue,
  decodeJsonColumn,
  encodeJsonColumn,
  knownEnum,
  optInt,
  optText,
  reqBool,
  reqEnum,
  reqInt,
  reqText,
  stringArraySchema,
} from './sqlite/columns.ts'
import type { DbHandle, Row, SqlValue } from './sqlite/handle.ts'
import { upsertRow } from './sqlite/write-row.ts'

export const ENTITY_KINDS = ['agent', 'person'] as const
export type EntityKind = (typeof ENTITY_KINDS)[number]
export const AVATAR_KINDS = ['native', 'upload', 'generated'] as const
export type AvatarKind = (typeof AVATAR_KINDS)[number]

/**
 * 51,200 bytes of UTF-8, not characters; a text of exactly this size is still accepted.
 */
const MAX_INSTRUCTIONS_BYTES = 50 * 1024

/** The entities live in a file of their own; the app database mirrors what its references need. */
export interface EntityStores {
  app: DbHandle
  entities: DbHandle
}

export interface EntityRecord {
  id: string
  kind: EntityKind
  displayName: string
  email: string | null
  avatarUrl: string | null
  avatarKind: AvatarKind | null
  avatarGenerating: boolean
  organizationId: string | null
  ownerUserId: string | null
  mainConversationId: string | null
  repositoryPath: string | null
  defaultBrowserProfileId: string | null
  instructions: string | null
  /**
   * Held as JSON text in a single column; a person's list is written empty.
   */
  suggestedTasks: string[]
  starredAt: number | null
  sidebarSortKey: string | null
  createdAt: number
  updatedAt: number
  /**
   * Null while the entity is live. Every upsert sets it back to null.
   */
  deletedAt: number | null
}

export interface AgentInput {
  /**
   * Without an id a new agent is made under a fresh one; with the id of a stored agent, that agent
   * is replaced.
   */
  id?: string
  displayName: string
  ownerUserId: string
  /** The agent's working folder; no two agents share one. */
  repositoryPath: string
  email?: string | null
  avatarUrl?: string | null
  avatarKind?: AvatarKind | null
  avatarGenerating?: boolean
  mainConversationId?: string | null
  defaultBrowserProfileId?: string | null
  instructions?: string | null
  suggestedTasks?: string[]
  starredAt?: number | null
  sidebarSortKey?: string | null
}

export interface PersonInput {
  organizationId: string
  userId: string
  displayName: string
  email: string
  avatarUrl?: string | null
  avatarKind?: AvatarKind | null
}

/**
 * The same organization and user always give the same id, so writing a person again finds their
 * row: "local" and "user" give "org:local:user".
 */
const personEntityId = (organizationId: string, userId: string): string => `org:${organizationId}:${userId}`
const newAgentEntityId = (): string => uuidv7()

/** Stores an agent whole: what the input leaves out is cleared, and a deleted agent comes back. */
export function upsertAgent(stores: EntityStores, input: AgentInput, at = now()): EntityRecord {
  // Measured before anything is written, so a refused text leaves both databases as they were.
  // Missing or null instructions count as 0 bytes.
  const bytes = Buffer.byteLength(input.instructions ?? '')
  if (bytes > MAX_INSTRUCTIONS_BYTES)
    throw new Error(`entities: instructions are ${bytes} bytes, limit is ${MAX_INSTRUCTIONS_BYTES}`)
  // Each optional field gets an explicit null, false or empty list, because a column left out here
  // would not be cleared on a rewrite. Only null and undefined are replaced this way; an empty
  // text is stored as given.
  return writeEntity(stores, at, {
    id: input.id ?? newAgentEntityId(),
    kind: 'agent',
    display_name: input.displayName,
    email: input.email ?? null,
    avatar_url: input.avatarUrl ?? null,
    avatar_kind: input.avatarKind ?? null,
    avatar_generating: boolValue(input.avatarGenerating ?? false),
    organization_id: null,
    owner_user_id: input.ownerUserId,
    main_conversation_id: input.mainConversationId ?? null,
    repository_path: input.repositoryPath,
    default_browser_profile_id: input.defaultBrowserProfileId ?? null,
    instructions: input.instructions ?? null,
    suggested_tasks: encodeJsonColumn(input.suggestedTasks ?? []),
    starred_at: input.starredAt ?? null,
    sidebar_sort_key: input.sidebarSortKey ?? null,
  })
}

/** Stores a person, whose star and place in the sidebar stay as they are. A deleted person comes back. */
export function upsertPerson(stores: EntityStores, input: PersonInput, at = now()): EntityRecord {
  const id = personEntityId(input.organizationId, input.userId)
  // Read before the write, which sets every column: without these two values a rewrite would clear
  // the star and the sidebar key. Deleted people are found as well, so one who comes back still
  // has both.
  const existing = getEntity(stores.entities, id)
  return writeEntity(stores, at, {
    id,
    kind: 'person',
    display_name: input.displayName,
    email: input.email,
    avatar_url: input.avatarUrl ?? null,
    avatar_kind: input.avatarKind ?? null,
    avatar_generating: 0,
    organization_id: input.organizationId,
    owner_user_id: null,
    main_conversation_id: null,
    repository_path: null,
    default_browser_profile_id: null,
    instructions: null,
    suggested_tasks: '[]',
    starred_at: existing?.starredAt ?? null,
    sidebar_sort_key: existing?.sidebarSortKey ?? null,
  })
}

/**
 * Keys are column names, since the object goes to the upsert as it is. The three named here are
 * those the mirror row needs too.
 */
interface EntityColumns extends Record<string, SqlValue> {
  id: string
  kind: EntityKind
  display_name: string
}

function writeEntity({ app, entities }: EntityStores, at: number, values: EntityColumns): EntityRecord {
  const { id, kind, display_name: displayName } = values
  // A row that already exists keeps its kind and created_at. An agent first written at 1 and again
  // at 20 ends with createdAt 1 and updatedAt 20.
  upsertRow(
    entities,
    'entities',
    { ...values, created_at: at, updated_at: at, deleted_at: null },
    { key: ['id'], keep: ['kind', 'created_at'] },
  )
  // Comes after the entity's own row, so an entity write that throws leaves the mirror untouched.
  // Both rows carry the same time: synced_at here equals updated_at there.
  writeRef(app, { id, kind, displayName, deletedAt: null, syncedAt: at })
  // Read back rather than built from the input, because the kept columns may differ from what was
  // passed in.
  const entity = getEntity(entities, id)
  if (!entity) throw new Error(`entities: ${kind} ${id} vanished immediately after write`)
  return entity
}

/**
 * Finds deleted entities too, so a caller that wants only live ones must look at deletedAt. An
 * unknown id gives undefined.
 */
export function getEntity(entities: DbHandle, id: string): EntityRecord | undefined {
  const row = entities.prepare('SELECT * FROM entities WHERE id = ?').get(id)
  return row && toEntity(row)
}

export interface EntityRef {
  id: string
  kind: EntityKind
  displayName: string
  deletedAt: number | null
  syncedAt: number
}

/**
 * Writes an entity's mirror row, at which the app database's references point.
 * @internal Exported for tests.
 */
export function writeRef(app: DbHandle, ref: EntityRef): void {
  // Unlike the entity's own row, the mirror keeps nothing from before: each column but the key
  // takes the new value.
  upsertRow(
    app,
    'entity_refs',
    {
      id: ref.id,
      kind: ref.kind,
      display_name: ref.displayName,
      deleted_at: ref.deletedAt,
      synced_at: ref.syncedAt,
    },
    { key: ['id'] },
  )
}

const toEntity = (row: Row): EntityRecord => ({
  id: reqText(row, 'id'),
  kind: reqEnum(row, 'kind', ENTITY_KINDS),
  displayName: reqText(row, 'display_name'),
  email: optText(row, 'email'),
  avatarUrl: optText(row, 'avatar_url'),
  avatarKind: knownEnum(row, 'avatar_kind', AVATAR_KINDS),
  avatarGenerating: reqBool(row, 'avatar_generating'),
  organizationId: optText(row, 'organization_id'),
  ownerUserId: optText(row, 'owner_user_id'),
  mainConversationId: optText(row, 'main_conversation_id'),
  repositoryPath: optText(row, 'repository_path'),
  defaultBrowserProfileId: optText(row, 'default_browser_profile_id'),
  instructions: optText(row, 'instructions'),
  suggestedTasks: decodeJsonColumn(stringArraySchema, optText(row, 'suggested_tasks'), []),
  starredAt: optInt(row, 'starred_at'),
  sidebarSortKey: optText(row, 'sidebar_sort_key'),
  createdAt: reqInt(row, 'created_at'),
  updatedAt: reqInt(row, 'updated_at'),
  deletedAt: optInt(row, 'deleted_at'),
})
