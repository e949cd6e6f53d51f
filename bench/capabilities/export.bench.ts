/*
 * Checks the export archive in three respects: how much memory a 2 GiB file costs, how long
 * exports take against hashing and compressing alone, and how long they block the event loop. The
 * memory check prints its own verdict, as it yields one figure without a baseline. All exports
 * write to the same path, so they must run one after another.
 */
import { createHash, randomBytes } from 'node:crypto'
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { deflateRawSync } from 'node:zlib'
import { startTestTask, testDatabases } from '../../src/main/db/databases.fixture.ts'
import { appendAudit, appendMessage, type DbHandle, recordUsageEvent } from '../../src/main/db/index.ts'
import { writeExportArchive } from '../../src/main/documents/export/write-export-archive.ts'
import { LOCAL_USER_ID } from '../../src/shared/identifiers.ts'
import { compare, longestStall, timed } from '../runner.ts'

const MIB = 1024 * 1024
const base = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
const emptyDb = testDatabases().app

function workspace(name: string, files: number, bytes: number): string {
  const folder = join(base, name)
  mkdirSync(folder)
  // Half as many random bytes, written in hex, give the wanted length: for 4,000 it takes 2,000
  // bytes. Hex digits carry four bits each, so compression has real work and can save about half.
  for (let n = 0; n < files; n++)
    writeFileSync(join(folder, String(n)), randomBytes(bytes / 2).toString('hex'))
  return folder
}

const exportOf = (workspaceDir: string, db: DbHandle = emptyDb) =>
  writeExportArchive(join(base, 'export.zip'), {
    db,
    workspaceDir,
    rolloutsDir: join(base, 'none'),
    artifactsDir: join(base, 'none'),
    settings: {},
    app: { name: 'Orvo', version: '0', channel: 'dev' },
  })

/**
 * The least that an export has to compute, file by file, with the results thrown away and no
 * archive written.
 */
function hashAndDeflate(folder: string): void {
  for (const name of readdirSync(folder)) {
    const bytes = readFileSync(join(folder, name))
    createHash('sha256').update(bytes).digest()
    deflateRawSync(bytes)
  }
}

// First, while the process is still small.
const huge = workspace('huge', 1, 0)
// Extending the empty file makes it read as 2 GiB of zeros without writing them first.
truncateSync(join(huge, '0'), 2048 * MIB)
const before = process.memoryUsage.rss()
let peak = before
/**
 * The resident size also covers buffers outside the JavaScript heap, which heap figures would
 * leave out.
 */
const watch = setInterval(() => {
  peak = Math.max(peak, process.memoryUsage.rss())
}, 5)
await exportOf(huge)
clearInterval(watch)
const growth = Math.round((peak - before) / MIB)
console.log(
  `${growth <= 100 ? '✓' : '✗'} an export of 2 GiB grows the process by ${growth} MiB, target 100 MiB`,
)

const [large, small] = [workspace('large', 2, 16 * MIB), workspace('small', 5000, 4000)]
for (const [what, folder, times] of [
  ['two files of 16 MiB', large, 1.3],
  ['5,000 small files', small, 2.5],
] as const) {
  await compare({
    what: `exporting ${what}, against SHA-256 and zlib`,
    ours: () => timed(() => exportOf(folder)),
    baseline: () => timed(() => hashAndDeflate(folder)),
    target: { times },
    rounds: 5,
  })
}

const stores = testDatabases()
startTestTask(stores, 'task')
// Each turn adds a usage event and an audit entry, which makes 100,000 rows.
for (let n = 0; n < 50_000; n++) {
  const tokens = { inputTokens: n, outputTokens: n, cacheReadInputTokens: 0, cacheCreationInputTokens: 0 }
  recordUsageEvent(stores.app, {
    at: n,
    threadId: 'thread of task',
    turnId: 'turn',
    model: 'model',
    ...tokens,
    microUsd: n,
    source: 'own_key',
  })
  appendAudit(stores.app, { actor: 'user', kind: 'navigation', subject: `https://example.com/${n}` })
  // Only every tenth turn goes on to add a message, from n = 0 on, which makes 5,000.
  if (n % 10) continue
  const text = randomBytes(250).toString('hex')
  appendMessage(stores.app, {
    conversationId: 'task',
    authorId: LOCAL_USER_ID,
    parts: [{ v: 1, type: 'text', text }],
  })
}

await compare({
  what: 'the longest stall while 5,000 files, 5,000 messages and 100,000 other rows are exported, against idling',
  ours: () => longestStall(() => exportOf(small, stores.app)),
  // An idle second shows the stall that the machine and the timers cause on their own.
  baseline: () => longestStall(() => new Promise(resolve => setTimeout(resolve, 1000))),
  target: { ms: 50 },
  rounds: 3,
})
rmSync(base, { recursive: true, force: true })
