/*
 * Drives the artifact store through its public methods on real files in a scratch folder. Most
 * tests store something, then read it back as the model, the preview or the person would get it.
 * Some also change `blobs`, `refs` or the index on disk between two calls, to check that the store
 * notices damage and recovers what it can. The later tests cover which contents survive when a
 * task is released, and what becomes of a copy that the person has edited.
 */
import { execFileSync } from 'node:child_process'
import {
  existsSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { basename, join } from 'node:path'
import { describe, expect, test, vi } from 'vitest'
import type { ArtifactFormat, ArtifactRef } from '../../../shared/tasks/message-parts.ts'
import { paragraph, wordFile } from '../extraction/office-files.fixture.ts'
import { scratchFolder } from '../scratch-folder.fixture.ts'
import { ArtifactStore } from './artifact-store.ts'
import type { GeneratedOffice } from './new-artifact.ts'

const MIB = 1024 * 1024
/**
 * The signature of a PNG and one byte more, which is enough to be typed as one; it cannot be shown
 * as a picture.
 */
const PNG = Buffer.from('89504e470d0a1a0a00', 'hex')
const origin = { conversationId: 'task', producerTurnId: 'turn', sourceReferences: [] }
const page = { content: PNG, width: 3, height: 4 }

/**
 * Every call makes a store of its own. `blobs` reads the folder itself, so it shows what is on
 * disk and not what the store believes.
 */
function setUp() {
  const { root, write } = scratchFolder()
  const store = new ArtifactStore(root, join(root, 'reveals'))
  return {
    root,
    write,
    store,
    blobs: () => readdirSync(join(root, 'blobs')),
    text: (content: string, name = 'a', format: ArtifactFormat = 'markdown', conversationId = 'task') =>
      store.createGenerated({ ...origin, conversationId, name, format, content }),
    office: (given: Partial<GeneratedOffice> = {}) =>
      store.createGeneratedOffice({
        ...origin,
        name: 'Plan',
        format: 'docx',
        content: wordFile(paragraph('Words')),
        renderedPages: [],
        ...given,
      }),
  }
}

describe('attachments', () => {
  test('are typed by their bytes first, and an Office file is kept as its text', async () => {
    const { store, write, root } = setUp()
    // The first name claims text and the second has no extension, yet the bytes decide for both.
    // The SQL file has no telling bytes, so its extension counts, in any case; the backslash in
    // its name becomes `_`.
    const refs = await store.importPickedFiles('task', [
      write('photo.txt', PNG),
      write('paper', '%PDF-1.7'),
      write('a\\b.SQL', 'SELECT 1'),
      write('Plan.DOCX', wordFile(paragraph('Wörds'))),
    ])
    // The size of the Word file is that of its extracted text: `Wörds` takes 6 bytes in UTF-8, as
    // `ö` takes two.
    expect(refs).toMatchObject([
      { name: 'photo.txt', mime: 'image/png', format: 'image', kind: 'attachment' },
      { name: 'paper', mime: 'application/pdf', format: 'pdf' },
      { name: 'a_b.SQL', mime: 'text/plain', format: 'code' },
      { name: 'Plan.DOCX', mime: 'text/plain', format: 'text', bytes: 6 },
    ])
    const blocks = await Promise.all(refs.map(ref => store.providerBlock(ref, 'task')))
    // Just the Office file comes with a note to the model that its text is not the whole file.
    expect(blocks.map(({ context }) => context?.slice(0, 40))).toEqual([
      ...[undefined, undefined, undefined],
      'This is only the text of the file. Formu',
    ])
    expect(blocks).toMatchObject([
      { type: 'image', source: { type: 'base64', media_type: 'image/png', data: PNG.toString('base64') } },
      { type: 'document', source: { type: 'base64', media_type: 'application/pdf' }, title: 'paper' },
      { source: { type: 'text', data: 'SELECT 1' } },
      { source: { type: 'text', data: 'Wörds' }, citations: { enabled: true } },
    ])
    // The mask drops the file type from the mode, leaving the permissions: the owner alone may
    // read and write.
    expect(statSync(join(root, 'blobs', refs[0]?.sha256 ?? '')).mode & 0o777).toBe(0o600)
  })

  test('are all refused for one that cannot be taken', async () => {
    const { store, write, root } = setUp()
    // Valid by itself and first in each batch below, so it would be left behind if files were
    // stored before all had been checked.
    const nine = write('nine', Buffer.alloc(9 * MIB))
    symlinkSync(nine, join(root, 'link'))
    // Opening a pipe that nobody writes to would wait forever, so it has to be refused by its
    // type.
    execFileSync('mkfifo', [join(root, 'pipe')])
    // Three times 9 MiB make 27 and pass the limit of a message, while the file of 10 MiB and one
    // byte is refused for its own size. In Latin-1 `é` is a single byte that is not valid UTF-8,
    // and a file of mere white space counts as empty.
    for (const [paths, sentence] of [
      [[join(root, 'gone')], 'gone is no longer there.'],
      [[join(root, 'link')], 'link is not a regular file.'],
      [[join(root, 'pipe')], 'pipe is not a regular file.'],
      [[root], 'choose it with “Folder” in a new task.'],
      [[write('big', Buffer.alloc(10 * MIB + 1))], 'big is larger than 10 MiB.'],
      [[nine, nine], 'Attachments are limited to 25 MiB per message.'],
      [[write('latin.txt', Buffer.from('é', 'latin1'))], 'latin.txt is not a supported UTF-8 text'],
      [[write('old.doc', 'binary')], 'That looks like an older Office file.'],
      [[write('new.txt', ' \n')], 'new.txt is empty.'],
    ] as const) {
      await expect(store.importPickedFiles('task', [nine, ...paths])).rejects.toThrow(sentence)
    }
    expect(await store.latest('attachment', 9)).toEqual([])
  })

  test('count at the size that they will have in the request', async () => {
    const { store, write } = setUp()
    const attach = (name: string, start: string) =>
      store.importPickedFiles('task', Array(3).fill(write(name, start.padEnd(7 * MIB, 'x'))))
    // Three files of 7 MiB are 21 MiB, which text keeps. A PDF travels as base64, which takes 4
    // bytes for every 3, so the same size becomes 28 MiB. The import takes both;
    // `assertReferences` refuses the second.
    await store.assertReferences(await attach('a.txt', ''), 'task')
    await expect(store.assertReferences(await attach('a.pdf', '%PDF-'), 'task')).rejects.toThrow(
      '25 MiB per message',
    )
  })
})

test('a large picture goes to the model as a smaller copy, which is made once and kept', async () => {
  const { root, write } = scratchFolder()
  // Numbers its results, so a second scaling would show up as `copy 2`.
  const scale = vi.fn(async () => Buffer.from(`copy ${scale.mock.calls.length}`))
  // A new store for each step, so a copy that is found again must come from the disk and not from
  // memory.
  const open = () => new ArtifactStore(root, join(root, 'reveals'), scale)
  // A GIF header keeps the width in two bytes, the low one first: 1601 is 65 and 6, since 6 * 256
  // + 65 = 1601.
  const gif = (width: number) =>
    Buffer.from([...Buffer.from('GIF89a'), width & 255, width >> 8, 1, 0, 0, 0, 0])
  // 1600 is the longest side that goes to the model as it is, so one pixel more calls for a copy.
  const [large, small] = await open().importPickedFiles('task', [
    write('large', gif(1601)),
    write('small', gif(1600)),
  ])
  const sent = async (ref = large) => ref && (await open().providerBlock(ref, 'task')).source
  const copy = { type: 'base64', media_type: 'image/webp', data: btoa('copy 1') }
  expect([await sent(), await sent()]).toEqual([copy, copy])
  expect(await sent(small)).toMatchObject({ media_type: 'image/gif' })
  // The copy is for the model alone; the stored file stays the original.
  expect((await open().verifiedBlob(large?.id ?? '', 'task')).bytes).toEqual(gif(1601))
  const [other] = await open().importPickedFiles('other', [write('large', gif(1601))])
  // Gives the other task's copy the same bytes, so that both records name one blob. It must
  // outlive the first release and go with the second.
  scale.mockResolvedValue(Buffer.from('copy 1'))
  if (other) await open().providerBlock(other, 'other')
  await open().releaseConversation('task')
  expect(other && (await open().providerBlock(other, 'other')).source).toEqual(copy)
  await open().releaseConversation('other')
  expect(readdirSync(join(root, 'blobs'))).toEqual([])
})

test('the index follows the records, however it was lost or damaged', async () => {
  const { root, store, text, write } = setUp()
  const names = async () => (await store.latest('generated', 2)).map(({ ref }) => ref.name)
  const [first] = [await text('1', 'first'), await text('2', 'second')]
  // A file system's clock may stand still for some milliseconds, and a change in them would go unseen.
  utimesSync(join(root, 'refs'), 1, 1)
  expect(await names()).toEqual(['second.md', 'first.md'])
  // Goes behind the store's back: the index still lists the record, but the folder's time has
  // changed.
  rmSync(join(root, 'refs', `${first.id}.json`))
  // Storing must not mark the index as current here, or the removed record would stay in it.
  await text('3', 'third')
  expect(await names()).toEqual(['third.md', 'second.md'])
  // Closes the database before its file is taken away; the next question opens a new one.
  await store.close()
  rmSync(join(root, 'index.sqlite'))
  expect(await names()).toEqual(['third.md', 'second.md'])
  await store.close()
  // Opening this as a database fails. The index is then deleted and the answer comes from one in
  // memory, built from the records.
  write('index.sqlite', 'no database at all, and long enough for a header'.repeat(10))
  expect(await names()).toEqual(['third.md', 'second.md'])
})

test('a task gets only its own files, and only as they were stored', async () => {
  const { store, text, write } = setUp()
  const ref = await text('secret')
  await expect(store.providerBlock(ref, 'other')).rejects.toThrow(
    'Attachment a.md is unavailable in this task.',
  )
  // A reference must match the stored record, so a right id with another hash is refused.
  await expect(store.assertReferences([{ ...ref, sha256: '0' }], 'task')).rejects.toThrow('unavailable')
  await expect(store.preview(ref.id, 'other')).rejects.toThrow('no longer available')
  // As a path this would lead back to the very same record, so it is the form of the id that must
  // be checked.
  await expect(store.preview(`../refs/${ref.id}`, 'task')).rejects.toThrow('no longer available')

  write(`blobs/${ref.sha256}`, 'changed')
  await expect(store.providerBlock(ref, 'task')).rejects.toThrow('failed its integrity check')
  await expect(store.preview(ref.id, 'task')).rejects.toThrow('Artifact integrity check failed.')
  // The hash of `secret` is the name of a blob that now holds other bytes. Storing must fail
  // rather than overwrite it or file a record for the wrong content.
  await expect(text('secret')).rejects.toThrow('hash collision')
})

// An extension that fits is kept in its own case, and one of another format is replaced. What
// follows a dot in a date or after `Dr` is no extension, so it stays. A long name is cut between
// whole emoji, never within a surrogate pair, and the character that reverses the writing
// direction becomes `_`.
test.each([
  [' ', 'markdown', 'artifact.md'],
  ['notes.MD', 'markdown', 'notes.MD'],
  ['../data.txt', 'csv', '.._data.csv'],
  ['readme', 'text', 'readme.text'],
  ['Plan 27.12.2026', 'markdown', 'Plan 27.12.2026.md'],
  ['For Dr. Ada', 'markdown', 'For Dr. Ada.md'],
  ['😀'.repeat(200), 'mermaid', expect.stringMatching(/^😀+\.mmd$/u)],
  ['Offer\u202efdp', 'html', 'Offer_fdp.html'],
] as const)('%s as %s gets a name that a file can have', async (requested, format, name) => {
  const { store, text } = setUp()
  const ref = await text('', requested, format)
  expect(basename(await store.materializeArtifact(ref.id, 'task'))).toEqual(name)
})

const CHARSET = '<meta charset=utf-8>'
// The tag goes behind the doctype, as anything but white space or comments before it can put a
// browser into quirks mode. A page that already names its charset is stored unchanged.
test.each([
  ['<h1>Umsätze</h1>', `${CHARSET}<h1>Umsätze</h1>`],
  ['<?xml version="1.0"?>\n<!DOCTYPE html>\n<p>', `<?xml version="1.0"?>\n<!DOCTYPE html>${CHARSET}\n<p>`],
  ['<p><meta content="text/html; charset=utf-8">', '<p><meta content="text/html; charset=utf-8">'],
])('the page %j names its charset', async (page, stored) => {
  const { store, text } = setUp()
  const { bytes } = await store.verifiedBlob((await text(page, 'Report', 'html')).id, 'task')
  expect(bytes.toString()).toBe(stored)
})

describe('an Office file', () => {
  test('is shown as its rendering when it has one, else as its text', async () => {
    const { store, office } = setUp()
    const plain = await office()
    expect(await store.providerBlock(plain, 'task')).toMatchObject({
      title: 'Plan.docx extracted text',
      source: { data: 'Words' },
    })
    expect(await store.preview(plain.id, 'task')).toMatchObject({ kind: 'text', text: 'Words' })

    const rendered = await office({ previewPdf: Buffer.from('%PDF-'), renderedPages: [page, page] })
    // This task has no files, but its release must still spare the blobs that the record names
    // through its preview: the PDF and the pages.
    await store.releaseConversation('other')
    expect((await store.providerBlock(rendered, 'task')).source.data).toBe(btoa('%PDF-'))
    expect(await store.preview(rendered.id, 'task')).toMatchObject({
      kind: 'pdf',
      verification: { renderedPages: 2 },
    })
    expect(await store.pagePreviews(rendered.id, 'task')).toMatchObject([{ page: 1, width: 3 }, { page: 2 }])
  })

  const nine = Buffer.alloc(9 * MIB)
  // Each case passes one limit: a file of 10 MiB and one byte, a PDF without pages, 101 pages, and
  // three parts of 9 MiB that make 27 together. The title shows the number of the case, as the
  // buffers would flood it.
  test.each([
    [{ content: Buffer.alloc(10 * MIB + 1) }, '10 MiB each'],
    [{ previewPdf: PNG }, 'any complete pages'],
    [{ previewPdf: PNG, renderedPages: Array(101).fill(page) }, '100 rendered pages'],
    [{ content: nine, previewPdf: nine, renderedPages: [{ ...page, content: nine }] }, '25 MiB total'],
  ])('past a limit is refused (%#)', async (given, sentence) => {
    await expect(setUp().office(given)).rejects.toThrow(sentence)
  })

  test('that is stopped as its record is written is taken out again', async () => {
    const { store, office, root } = setUp()
    const stop = new AbortController()
    // Lets every check pass until a record lies in `refs`, then aborts. So the stop falls just
    // after the write, when there is something to undo.
    stop.signal.throwIfAborted = () => {
      if (readdirSync(join(root, 'refs')).length === 0) return
      stop.abort()
      throw stop.signal.reason
    }
    await expect(office({ signal: stop.signal })).rejects.toThrow('stopped before completion')
    expect(await store.latest('generated', 9)).toEqual([])
  })
})

describe('releasing a task', () => {
  test('removes its own contents and their copies, but none that is shared or just being stored', async () => {
    const { store, text, blobs } = setUp()
    const copy = await store.materializeArtifact((await text('own')).id, 'task')
    await text('shared')
    // The release runs while the other task stores its files. `shared` is then named by both tasks
    // or about to be, so its blob must be there in the end, whichever comes first.
    const [released, ...kept] = await Promise.all([
      store.releaseConversation('task'),
      ...['shared', 'b', 'c', 'd'].map(content => text(content, 'a', 'text', 'other')),
    ])
    // Counts the artifacts of the task, `own` and `shared`, not the blobs removed.
    expect(released).toBe(2)
    expect(blobs().sort()).toEqual(kept.map(ref => ref.sha256).sort())
    expect(existsSync(copy)).toBe(false)
  })

  test('leaves nothing of its files in the index', async () => {
    const { root, store, text } = setUp()
    // Each name also serves as the task's id, and both files have the same content.
    for (const name of ['Diagnosis', 'Recipe']) await text('1', name, 'text', name)
    await store.releaseConversation('Diagnosis')
    await store.close()
    // Read as Latin-1, every byte is one character, so the raw file can be searched for text left
    // in freed pages. Finding `Recipe` proves that the search works at all.
    const index = readFileSync(join(root, 'index.sqlite'), 'latin1')
    expect([index.includes('Recipe'), index.includes('Diagnosis')]).toEqual([true, false])
  })

  test('removes no content while a record cannot be read', async () => {
    const { store, text, blobs, write } = setUp()
    await text('own')
    // A record that cannot be parsed might name any blob, so none may be removed; the task's own
    // record still goes.
    write('refs/notes.json', '{')
    expect(await store.releaseConversation('task')).toBe(1)
    expect(blobs()).toHaveLength(1)
  })
})

test("opening a file again shows the person's edits, but one that was made anew does not", async () => {
  const { store, text } = setUp()
  // Same name and same content, but two artifacts, so each needs a copy of its own on disk.
  const [form, again] = [await text('empty form'), await text('empty form')]
  const path = await store.materializeArtifact(form.id, 'task')
  writeFileSync(path, 'filled in')
  const opened = async ({ id }: ArtifactRef) =>
    readFileSync(await store.materializeArtifact(id, 'task'), 'utf8')
  expect([await opened(form), await opened(again)]).toEqual(['filled in', 'empty form'])
  // Without the edited copy, the file is written again from the stored content.
  rmSync(path)
  expect(await opened(form)).toBe('empty form')
})
