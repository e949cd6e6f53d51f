/*
 * Runs as the child process that the crash test kills, with the target folder as its argument.
 * Rounds go on without end, each on its own pair of files, so a kill can fall in opening,
 * migrating, writing or closing. Rows go in after each migration step, so the later one works on a
 * filled database.
 */
import { writeSync } from 'node:fs'
import { join } from 'node:path'
import {
  APP_MIGRATIONS,
  appendAudit,
  appendMessage,
  closeDb,
  ENTITY_MIGRATIONS,
  type EntityStores,
  openDb,
  runMigrations,
  upsertAgent,
} from '../../src/main/db/index.ts'
import { insertRow } from '../../src/main/db/sqlite/write-row.ts'

/**
 * Makes databases, fills them, brings them up to date and fills them further, until it is killed. It names
 * every write on its output as soon as the write is done.
 */
const [folder = ''] = process.argv.slice(2)
for (let round = 0; ; round++) {
  const stores = {
    app: openDb({ path: join(folder, `app${round}.sqlite`) }),
    entities: openDb({ path: join(folder, `entities${round}.sqlite`) }),
  }
  const backupsDir = join(folder, 'backups')
  const entities = { db: stores.entities, migrations: ENTITY_MIGRATIONS, backupsDir }
  runMigrations({ ...entities, ledgerTable: 'entity_schema_migrations' })
  // The second pass offers versions up to 12 to a database that stands at 6 and already holds
  // rows.
  for (const version of [6, 12]) {
    const migrations = APP_MIGRATIONS.filter(migration => migration.version <= version)
    runMigrations({ db: stores.app, migrations, ledgerTable: 'schema_migrations', backupsDir })
    write(stores, round, version)
  }
  closeDb(stores.app)
  closeDb(stores.entities)
}

function write(stores: EntityStores, round: number, version: number): void {
  // A synchronous write hands the line over before the next database write starts, so no finished
  // write waits in a buffer when the kill comes.
  const done = (table: string, id: unknown) => writeSync(1, `${JSON.stringify([round, table, id])}\n`)
  // The version keeps the two passes of a round apart: task6 and task12.
  const task = `task${version}`
  const agent = { displayName: 'Orvo', ownerUserId: 'user', repositoryPath: `/${version}` }
  const { id: authorId } = upsertAgent(stores, { ...agent, id: `agent${version}` })
  done('entities', authorId)
  insertRow(stores.app, 'conversations', {
    id: task,
    created_by_entity_id: authorId,
    created_at: 1,
    updated_at: 1,
  })
  done('conversations', task)
  for (let count = 0; count < 15; count++) {
    const parts = [{ v: 1 as const, type: 'text' as const, text: `message ${count} `.repeat(200) }]
    done('messages', appendMessage(stores.app, { conversationId: task, authorId, parts }).id)
    done('audit_log', appendAudit(stores.app, { actor: 'agent', kind: 'command', subject: 'ls' }).record.hash)
  }
}
