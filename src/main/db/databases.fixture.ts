/*
 * Builds the starting state that database tests share: two migrated in-memory databases holding
 * one person and one agent, to which tasks can then be added. A task names both of these as its
 * members unless its input says otherwise, so the stores have to come from here first.
 */
import { LOCAL_AGENT_ID, LOCAL_USER_ID } from '../../shared/identifiers.ts'
import { type EntityStores, upsertAgent, upsertPerson } from './entities.ts'
import { APP_MIGRATIONS, ENTITY_MIGRATIONS } from './migrations/migrations.ts'
import { runMigrations } from './migrations/run-migrations.ts'
import { openDb } from './sqlite/handle.ts'
import { type ConversationStartInput, startConversation } from './tasks/start-conversation.ts'

/** Both databases in memory, with the local person and agent in them. */
export function testDatabases(): EntityStores {
  // Nothing is on disk and each call opens new databases, so no test sees another's rows.
  const stores = { app: openDb({ path: ':memory:' }), entities: openDb({ path: ':memory:' }) }
  const backupsDir = ''
  runMigrations({ db: stores.app, migrations: APP_MIGRATIONS, ledgerTable: 'schema_migrations', backupsDir })
  runMigrations({
    db: stores.entities,
    migrations: ENTITY_MIGRATIONS,
    ledgerTable: 'entity_schema_migrations',
    backupsDir,
  })
  // The entity id is built from these two parts as "org:local:user", which has to equal
  // LOCAL_USER_ID for the tasks below to name this person.
  upsertPerson(stores, { organizationId: 'local', userId: 'user', displayName: 'You', email: 'you@local' }, 1)
  upsertAgent(
    stores,
    { id: LOCAL_AGENT_ID, displayName: 'Orvo', ownerUserId: 'user', repositoryPath: '/' },
    1,
  )
  return stores
}

/** Stores a task named by `id`, whose thread is called "thread of " and the id. */
export const startTestTask = (
  { app }: EntityStores,
  id: string,
  at = 1,
  input: Partial<ConversationStartInput> = {},
) =>
  startConversation(
    app,
    {
      id,
      threadId: `thread of ${id}`,
      title: id,
      cwd: '/work',
      createdByEntityId: LOCAL_USER_ID,
      userEntityId: LOCAL_USER_ID,
      agentEntityId: LOCAL_AGENT_ID,
      ...input,
    },
    at,
  )
