/*
 * Runs one application for all the tests here and takes files through it: picked in a dialog, sent
 * to a scripted model, made by that model, opened, exported and deleted. A test queues the model's
 * replies with orvo.service.model, sends a message, waits for orvo.settled and then looks at the
 * requests recorded in orvo.service.asked. The store, the home folder and that record are shared,
 * so the first test relies on being first: it reads asked[0] and expects a list with just its own
 * file.
 */
import { randomUUID } from 'node:crypto'
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { unzipSync } from 'fflate'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { paragraph, wordFile } from '../../src/main/documents/extraction/office-files.fixture.ts'
import type { GeneratedArtifactEntry } from '../../src/shared/files.ts'
import type { ArtifactRef } from '../../src/shared/tasks/message-parts.ts'
import { answerFileDialog } from '../harness/page/task-screen.ts'
import { call, say } from '../harness/provider/model-script.ts'
import { type ReadyOrvo, startReadyOrvo } from '../harness/ready-orvo.ts'
import { tempFolder } from '../harness/temp-folder.ts'

const home = tempFolder(afterAll)
/**
 * Each run of a replaced opener appends the content of the file it was given, so this shows what
 * was opened and how often.
 */
const opened = join(home, 'opened')
let orvo: ReadyOrvo

beforeAll(async () => {
  const bin = join(home, 'bin')
  mkdirSync(bin)
  // Linux desktops open files with xdg-open and macOS with open. Without the executable mode, the
  // search through PATH would pass over the scripts.
  for (const opener of ['xdg-open', 'open']) {
    writeFileSync(join(bin, opener), `#!/bin/sh\ncat "$1" >> '${opened}'\n`, { mode: 0o755 })
  }
  // The folder comes first in PATH, so its scripts are found before the system's openers.
  orvo = await startReadyOrvo({ home, env: { PATH: `${bin}:${process.env.PATH}` } })
})
afterAll(() => orvo.end())

/** Calls a procedure that opens a file dialog, and answers the dialog with `path`. */
async function throughDialog<T>(procedure: string, input: object | undefined, path: string): Promise<T> {
  // Awaiting the procedure alone would wait for a dialog that nobody answers. With allSettled the
  // dialog's side has also ended before an error of the procedure is thrown on.
  const [result] = await Promise.allSettled([orvo.mutate<T>(procedure, input), answerFileDialog(orvo, path)])
  if (result.status === 'rejected') throw result.reason
  return result.value
}

function attach(conversationId: string, name: string, content: string | Buffer): Promise<ArtifactRef[]> {
  writeFileSync(join(home, name), content)
  return throughDialog('artifacts.pickAttachments', { conversationId }, join(home, name))
}

const sendFile = (conversationId: string, artifact: ArtifactRef | undefined) =>
  orvo.mutate('threads.send', {
    conversationId,
    clientMessageId: randomUUID(),
    parts: [{ v: 1, type: 'artifact', artifact }],
  })

test('the model reads an attachment and makes a file, which is opened, exported and deleted with its task', async () => {
  const { id: conversationId } = await orvo.createTask({ title: 'Budget' })
  const [attachment] = await attach(conversationId, 'plan.docx', wordFile(paragraph('Spend 42.')))
  // The first reply calls the tool, and the second ends the turn once the tool's result has gone
  // back to the model.
  orvo.service.model(
    [call('create_artifact', { name: 'Summary', format: 'markdown', content: '# Forty-two' })],
    [say('Done.')],
  )
  await sendFile(conversationId, attachment)
  expect(await orvo.settled(conversationId)).toMatchObject({ status: 'idle' })
  expect(orvo.service.asked[0]?.messages[0]?.content).toContainEqual(
    expect.objectContaining({ title: 'plan.docx', source: expect.objectContaining({ data: 'Spend 42.' }) }),
  )

  const listed = await orvo.query<GeneratedArtifactEntry[]>('artifacts.list', {})
  expect(listed).toMatchObject([{ name: 'Summary.md', conversationTitle: 'Budget' }])
  const made = { conversationId, artifactId: listed[0]?.id }
  expect(await orvo.query('artifacts.preview', made)).toMatchObject({ kind: 'text', text: '# Forty-two' })
  await orvo.mutate('artifacts.open', made)
  expect(readFileSync(opened, 'utf8')).toBe('# Forty-two')
  await throughDialog('artifacts.export', made, join(home, 'saved.md'))
  expect(readFileSync(join(home, 'saved.md'), 'utf8')).toBe('# Forty-two')

  await throughDialog('data.exportAll', undefined, join(home, 'all.zip'))
  // All entries are unpacked and joined into one text, so the checks do not depend on which entry
  // holds what.
  const archive = Buffer.concat(Object.values(unzipSync(readFileSync(join(home, 'all.zip'))))).toString()
  for (const words of ['Spend 42.', '# Forty-two', '## Orvo\n\nDone.']) expect(archive).toContain(words)
  const { ciphertext } =
    /"ciphertext":\s*"(?<ciphertext>[^"]+)"/.exec(readFileSync(join(orvo.root, 'account.json'), 'utf8'))
      ?.groups ?? {}
  for (const secret of ['orvo-session-', ciphertext ?? '']) expect(archive).not.toContain(secret)

  expect(await orvo.mutate('conversations.delete', { conversationId })).toEqual({ filesRemoved: 3 })
  // Empty folders can be expected only because no other test has put files into the shared store
  // yet.
  for (const folder of ['artifacts/blobs', 'artifact-reveals'])
    expect(readdirSync(join(orvo.root, folder))).toEqual([])
})

/** Run in a page, makes a picture of 12 megapixels. */
const PHOTO = `(async () => {
  const canvas = new OffscreenCanvas(4000, 3000)
  canvas.getContext('2d').fillRect(0, 0, 2000, 1500)
  const file = await canvas.convertToBlob({ type: 'image/jpeg' })
  return [...new Uint8Array(await file.arrayBuffer())]
})()`

test('a photo reaches the model at a size that it takes, and a file that it cannot take costs one turn', async () => {
  const { id } = await orvo.createTask()
  // The picture leaves the page as an array of plain numbers, which Buffer.from turns back into
  // bytes.
  const [photo] = await attach(id, 'photo.jpg', Buffer.from(await orvo.page.evaluate<number[]>(PHOTO)))
  // These two replies serve three messages: the photo and the closing question. The PDF between
  // them takes none, as its turn ends in an error.
  orvo.service.model([say('A quilt.')], [say('Yes.')])
  await sendFile(id, photo)
  expect(await orvo.settled(id)).toMatchObject({ status: 'idle' })
  // The JPEG of 4000 by 3000 pixels goes out as WebP, so it was encoded anew and not passed on.
  expect(orvo.service.asked.at(-1)?.messages[0]?.content).toContainEqual(
    expect.objectContaining({ source: expect.objectContaining({ media_type: 'image/webp' }) }),
  )

  // An Encrypt entry in the trailer is how a PDF declares itself encrypted. Picking the file
  // succeeds, and only the turn that sends it fails.
  const [locked] = await attach(id, 'locked.pdf', '%PDF-1.7\ntrailer << /Encrypt 5 0 R >>')
  await sendFile(id, locked)
  expect(await orvo.settled(id)).toMatchObject({ status: 'error' })
  await orvo.send(id, 'Still there?')
  expect(await orvo.settled(id)).toMatchObject({ status: 'idle' })
})

test('the person is told why a file is refused', async () => {
  // The second task is there to try an attachment of the first one in it.
  const [{ id: conversationId }, other] = [await orvo.createTask(), await orvo.createTask()]
  await expect(attach(conversationId, 'old.doc', 'binary')).rejects.toThrow(
    'That looks like an older Office file.',
  )
  // The capitals make sure that the check for programs ignores case. Such a file may be attached,
  // but not opened.
  const [script] = await attach(conversationId, 'run.SH', 'echo run')
  await expect(orvo.mutate('artifacts.open', { conversationId, artifactId: script?.id })).rejects.toThrow(
    'That file would run as a program',
  )
  await expect(sendFile(other.id, script)).rejects.toThrow('Attachment run.SH is unavailable in this task.')
})

test('a file that the store cannot keep fails with a sentence, and without a path', async () => {
  // A plain file in the folder's place makes writes below it fail even for root, whom missing
  // permissions would not stop. The old refs do not come back afterwards, so tests that need
  // earlier files have to run before this one.
  const refs = join(orvo.root, 'artifacts/refs')
  rmSync(refs, { recursive: true, force: true })
  mkdirSync(dirname(refs), { recursive: true })
  writeFileSync(refs, 'a file where the folder should be')
  onTestFinished(() => rmSync(refs))
  const { id } = await orvo.createTask()
  orvo.service.model(
    [call('create_artifact', { name: 'Note', format: 'text', content: 'Rye' })],
    [say('No.')],
  )
  await orvo.send(id, 'Write a note')
  await orvo.settled(id)
  // The last message of the last request carries the tool's result. The quotes are JSON's own, so
  // the sentence is the whole string, with nothing before or after it.
  expect(JSON.stringify(orvo.service.asked.at(-1)?.messages.at(-1))).toContain(
    '"The file could not be saved. The details are in the local log."',
  )
})
