import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { ArtifactStore } from '../../src/main/documents/artifacts/artifact-store.ts'

/** Runs SQL on a running application's database, from outside. */
export function runSql(root: string, sql: string): void {
  const db = new Database(join(root, 'app.sqlite'))
  try {
    db.exec(sql)
  } finally {
    db.close()
  }
}

/** Makes every query of a table fail. Returns the function that mends it. */
export function breakTable(root: string, table: string): () => void {
  runSql(root, `ALTER TABLE ${table} RENAME TO broken`)
  return () => runSql(root, `ALTER TABLE broken RENAME TO ${table}`)
}

/** Makes every write of the settings fail, even for root. Returns the function that mends it. */
export function breakSettingsFile(root: string): () => void {
  const file = join(root, 'settings.json')
  rmSync(file, { force: true })
  mkdirSync(file)
  return () => rmSync(file, { recursive: true })
}

/** Stores "Note 1.md" and so on as files that a task has made. */
export async function storeFiles(root: string, conversationId: string, count: number): Promise<void> {
  const store = new ArtifactStore(join(root, 'artifacts'), join(root, 'artifact-reveals'))
  const origin = { conversationId, producerTurnId: null, sourceReferences: [] }
  for (let n = 1; n <= count; n++) {
    await store.createGenerated({ ...origin, name: `Note ${n}`, format: 'markdown', content: `# Note ${n}` })
  }
  await store.close()
}
