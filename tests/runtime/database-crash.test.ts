/*
 * Checks that writes reported as done survive a SIGKILL. The writer is bundled once, then each
 * crash gets a fresh folder: the child fills numbered database pairs there and prints a line per
 * write, is killed at a random moment, and its output becomes the list of rows that must exist.
 * checkRound then reopens each pair, migrates it and looks for those rows.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { build } from 'esbuild'
import { expect, test } from 'vitest'
import {
  APP_MIGRATIONS,
  closeDb,
  type DbHandle,
  ENTITY_MIGRATIONS,
  openDb,
  runMigrations,
  verifyChain,
} from '../../src/main/db/index.ts'
import { REPOSITORY } from '../harness/built-files.ts'

/** A long run: ORVO_CRASHES=1000 npx vitest run tests/runtime/database-crash.test.ts */
const CRASHES = Number(process.env.ORVO_CRASHES ?? 8)
/**
 * The bundle keeps packages external, so it has to lie inside the repository, where Node can
 * resolve them.
 */
const writer = join(REPOSITORY, 'dist/tests/database-writer.js')

test(
  'a process killed at any moment loses nothing that it had written',
  async () => {
    await build({
      entryPoints: [join(import.meta.dirname, 'database-writer.ts')],
      outfile: writer,
      bundle: true,
      platform: 'node',
      format: 'esm',
      packages: 'external',
      loader: { '.sql': 'text' },
    })
    for (let crash = 0; crash < CRASHES; crash++) await writeAndCrash()
  },
  CRASHES * 15_000,
)

async function writeAndCrash(): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-crash-'))
  try {
    const child = spawn(process.execPath, [writer, folder], { stdio: ['ignore', 'pipe', 'inherit'] })
    let output = ''
    child.stdout.setEncoding('utf8').on('data', text => {
      output += text
    })
    // Listening starts before the kill so that the event cannot be missed. Close comes after the
    // output pipe has ended, so the text is complete when it is split.
    const closed = once(child, 'close')
    // The first line shows that writing has begun; the kill then falls up to 300 ms later.
    await once(child.stdout, 'data')
    await sleep(Math.random() * 300)
    child.kill('SIGKILL')
    await closed

    // The last line may be cut off; what it names is not yet promised.
    const written = output
      .split('\n')
      .slice(0, -1)
      .map((line): [number, string, string] => JSON.parse(line))
    // Rounds are found by their files, not by the output, so a pair that was killed before its
    // first line is opened and checked too.
    for (let round = 0; existsSync(join(folder, `app${round}.sqlite`)); round++)
      await checkRound(
        folder,
        round,
        written.filter(([found]) => found === round),
      )
  } finally {
    rmSync(folder, { recursive: true })
  }
}

/** Starts again on what a killed process left, as the application does. */
async function checkRound(folder: string, round: number, written: [number, string, string][]): Promise<void> {
  const backupsDir = join(folder, 'backups')
  const app = openDb({ path: join(folder, `app${round}.sqlite`) })
  const entities = openDb({ path: join(folder, `entities${round}.sqlite`) })
  try {
    const chains = [
      { db: app, migrations: APP_MIGRATIONS, ledgerTable: 'schema_migrations' },
      { db: entities, migrations: ENTITY_MIGRATIONS, ledgerTable: 'entity_schema_migrations' },
    ]
    for (const chain of chains) {
      // The full migration list runs here, so a database killed between or during the writer's
      // partial upgrades must still be able to finish them.
      expect(runMigrations({ ...chain, backupsDir }).error).toBeUndefined()
      expect(chain.db.all('PRAGMA integrity_check')).toEqual([{ integrity_check: 'ok' }])
    }
    const kept = new Map<string, Set<unknown>>()
    for (const [, table, id] of written) {
      if (!kept.has(table)) kept.set(table, ids(table === 'entities' ? entities : app, table))
      // The check goes one way: a row may exist without a line, since the kill can fall between
      // the write and its report.
      expect(kept.get(table)?.has(id), `${table} ${id}`).toBe(true)
    }
    expect((await verifyChain(app)).ok).toBe(true)
  } finally {
    closeDb(app)
    closeDb(entities)
  }
}

function ids(db: DbHandle, table: string): Set<unknown> {
  // The writer reports an audit record by its hash and other rows by their id.
  const column = table === 'audit_log' ? 'hash' : 'id'
  return new Set(db.all(`SELECT ${column} AS id FROM ${table}`).map(row => row.id))
}
