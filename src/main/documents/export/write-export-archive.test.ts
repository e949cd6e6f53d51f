/*
 * Runs `writeExportArchive` against test databases and a scratch folder, then unpacks the result
 * and compares it with what was put in. `setUp` exports nothing by itself: a test first arranges
 * rows and files, then calls `exported`, so changes made before that call are what the archive
 * sees. Besides the full contents, the tests cover what gets skipped, an archive saved inside the
 * workspace, and a failure halfway.
 */
import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { appendFileSync, readdirSync, readFileSync, statSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { unzipSync } from 'fflate'
import { expect, onTestFinished, test, vi } from 'vitest'
import { LOCAL_AGENT_ID, LOCAL_USER_ID } from '../../../shared/identifiers.ts'
import { startTestTask, testDatabases } from '../../db/databases.fixture.ts'
import { appendAudit, appendMessage } from '../../db/index.ts'
import { sha256Of } from '../artifacts/artifact-files.ts'
import { ArtifactStore } from '../artifacts/artifact-store.ts'
import { scratchFolder } from '../scratch-folder.fixture.ts'
import { writeExportArchive } from './write-export-archive.ts'

function setUp() {
  const { root, write } = scratchFolder()
  const stores = testDatabases()
  // The three folders are not made here, so a test that writes nothing into one also covers its
  // absence. The settings mix an empty list with a nested one, to take the JSON writer through its
  // different branches.
  const sources = {
    db: stores.app,
    rolloutsDir: join(root, 'rollouts'),
    artifactsDir: join(root, 'artifacts'),
    workspaceDir: join(root, 'workspace'),
    settings: { list: [], nested: { a: [1] } },
    app: { name: 'Orvo', version: '1.0.0', channel: 'dev' },
  }
  /** Exports, and unpacks with a library that shares no code with our writer. */
  async function exported(target = join(root, 'export.zip')) {
    const summary = await writeExportArchive(target, sources)
    const files = unzipSync(readFileSync(target))
    // A missing entry reads as empty text, so `json` throws on it instead of returning something.
    const text = (name: string) => Buffer.from(files[name] ?? []).toString()
    return { summary, files, text, json: (name: string) => JSON.parse(text(name)) }
  }
  return { root, write, stores, db: stores.app, sources, exported }
}

test('holds every message, file and audit row, and its checksums are true', async () => {
  const { root, write, stores, db, sources, exported } = setUp()
  startTestTask(stores, 'task')
  const citation = { title: '', url: 'https://a.example' }
  // 2500 is ten full pages of 250, so the end is found only by one more, empty page. Odd numbers
  // come from the person and even ones from the agent, with a citation whose empty title makes the
  // link show its URL.
  for (let n = 1; n <= 2500; n++) {
    const [authorId, cited] =
      n % 2 ? [LOCAL_USER_ID, []] : [LOCAL_AGENT_ID, [{ v: 1, type: 'citation', citation } as const]]
    appendMessage(db, {
      conversationId: 'task',
      authorId,
      parts: [{ v: 1, type: 'text', text: `No. ${n}` }, ...cited],
    })
    appendAudit(db, { actor: 'user', kind: 'navigation', subject: `No. ${n}` })
  }
  const ref = await new ArtifactStore(sources.artifactsDir, root).createGenerated({
    conversationId: 'task',
    producerTurnId: 'turn',
    name: 'a',
    format: 'text',
    content: 'made',
    sourceReferences: [citation],
  })
  // Larger than three chunks of 1 MiB, so the file is read in several pieces that share one
  // buffer; a piece overwritten too early would show in the comparison.
  const large = randomBytes(3_500_000)
  // The name is not plain ASCII, so it also checks how the archive encodes paths.
  write('workspace/größe/large.bin', large)
  write('workspace/empty')
  write('rollouts/thread.jsonl', '{}\n')

  const { summary, files, text, json } = await exported()
  // A row lost or doubled at a page border would break this run of numbers.
  expect(
    json('conversations/task.json').messages.map((message: { sequence: number }) => message.sequence),
  ).toEqual(Array.from({ length: 2500 }, (_, index) => index + 1))
  expect(text('conversations/task.md')).toContain(
    '## You\n\nNo. 1\n\n## Orvo\n\nNo. 2\n\nSources:\n- [https://a.example](https://a.example)\n\n## You',
  )
  // 2500 lines, and the empty text after the last line feed.
  expect(text('audit/log.jsonl').split('\n')).toHaveLength(2501)
  expect(text(`artifacts/blobs/${ref.sha256}`)).toBe('made')
  expect(json('sources.json')).toEqual([{ artifactId: ref.id, conversationId: 'task', sources: [citation] }])
  expect(large.equals(files['workspace/größe/large.bin'] ?? Buffer.alloc(0))).toBe(true)
  expect(json('people.json').map(({ id }: { id: string }) => id)).toEqual([LOCAL_AGENT_ID, LOCAL_USER_ID])
  expect(json('manifest.json')).toMatchObject({
    contents: { conversations: 1, workspaceFiles: 2, artifactBlobs: 1, rollouts: 1 },
    skipped: [],
  })

  const entries = Object.entries(files)
  // Artifact records are left out because they are copied as they were stored, not laid out by the
  // JSON writer.
  for (const [name] of entries.filter(([name]) => /^(?!artifacts).*\.json$/.test(name))) {
    expect(text(name)).toBe(`${JSON.stringify(json(name), null, 2)}\n`)
  }
  // The checksums come last in the archive and cannot cover themselves, hence the slice. The
  // comparison also fixes their order as that of the entries.
  const lines = entries.slice(0, -1).map(([name, bytes]) => `${sha256Of(bytes)}  ${name}\n`)
  expect(text('checksums.sha256')).toBe(lines.join(''))
  expect(summary).toEqual({
    files: entries.length,
    bytes: Buffer.concat(Object.values(files)).length,
    skipped: 0,
  })
  // Readable and writable by the owner alone.
  expect(statSync(join(root, 'export.zip')).mode & 0o777).toBe(0o600)
})

test('every table is in the archive, or its manifest says why not', async () => {
  const { stores, db, exported } = setUp()
  startTestTask(stores, 'task')
  const queries = vi.spyOn(db, 'all')
  const { json } = await exported()
  // Taken before the query for table names below, which runs through the same spy and must not
  // count as part of the export.
  const read = queries.mock.calls.map(([sql]) => sql).join('\n')
  const leftOut = JSON.stringify(json('manifest.json').excludedDataClasses)
  const tables = db.all(
    "SELECT name FROM pragma_table_list WHERE type = 'table' AND name NOT LIKE 'sqlite_%'",
  )
  // The word borders keep a name from matching as part of a longer one: `conversations` is not
  // found in `account_conversations`.
  const forgotten = tables.filter(
    ({ name }) => !new RegExp(`FROM ${name}\\b`).test(read) && !new RegExp(`\\b${name}\\b`).test(leftOut),
  )
  expect(forgotten).toEqual([])
})

test('names what it leaves out, and reads nothing outside its folders', async () => {
  const { root, write, db, exported } = setUp()
  write('workspace/back\\slash')
  symlinkSync(write('secret', 'secret'), join(root, 'workspace/link'))
  // Opening a pipe that nobody writes to can wait forever, so it has to be told apart by its type.
  execFileSync('mkfifo', [join(root, 'workspace/pipe')])
  write('artifacts/refs/list.json', '[]')
  // A sound record whose blob does not exist: the record goes in and the blob is reported.
  write('artifacts/refs/notes.json', JSON.stringify({ ref: { sha256: 'a'.repeat(64) } }))
  symlinkSync(join(root, 'secret'), join(root, 'artifacts/refs/link.json'))
  write('rollouts/a..b.jsonl')
  db.exec('DROP TABLE widget_states')

  const { files, json } = await exported()
  // The order is part of the check: tables, artifact records, blobs, rollouts, then the workspace,
  // with names sorted within a folder.
  expect(json('manifest.json').skipped.map(Object.values)).toEqual([
    ['widgets.json', 'the table could not be read: no such table: widget_states'],
    ['artifacts/refs/link.json', 'the record could not be read'],
    ['artifacts/refs/list.json', 'the record could not be understood: not an object'],
    [`artifacts/blobs/${'a'.repeat(64)}`, 'a record points at this file and the store does not have it'],
    ['rollouts/a..b.jsonl', 'the name cannot be written into an archive path'],
    ['workspace/back\\slash', 'the name cannot be written into an archive path'],
    ['workspace/link', 'symbolic links are not followed outside the workspace'],
    ['workspace/pipe', 'the entry is not a regular file'],
  ])
  expect(Object.keys(files).filter(name => /^(artifacts|workspace|rollouts)/.test(name))).toEqual([
    'artifacts/refs/notes.json',
  ])
})

test('saved inside the workspace, it holds neither itself nor the older one, and does not chase a growing file', async () => {
  const { write, exported } = setUp()
  // 2 MiB is two chunks, so the file can grow between reads.
  const growing = write('workspace/growing', Buffer.alloc(2 << 20))
  // Adds four bytes on each turn of the event loop, so reading until the end of the file might
  // never finish.
  let next = setImmediate(function grow() {
    appendFileSync(growing, 'more')
    next = setImmediate(grow)
  })
  onTestFinished(() => clearImmediate(next))
  // The older archive already lies in the workspace, and the new one is made while that folder is
  // being exported; neither may show up as an entry.
  const { files } = await exported(write('workspace/export.zip', 'older'))
  expect(Object.keys(files).filter(name => name.startsWith('workspace/'))).toEqual(['workspace/growing'])
})

test('a failure leaves the older archive as it was, and nothing beside it', async () => {
  const { root, write, db, exported } = setUp()
  const target = write('export.zip', 'older')
  // Unlike the dropped `widget_states` above, a failure to read the anchors is not skipped: it
  // ends the export.
  db.exec('DROP TABLE audit_anchors')
  await expect(exported(target)).rejects.toThrow('audit_anchors')
  // Nothing but the older file is left, so whatever was written before the failure has been
  // removed.
  expect(readdirSync(root)).toEqual(['export.zip'])
  expect(readFileSync(target, 'utf8')).toBe('older')
})
