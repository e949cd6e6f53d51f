/*
 * Exports a task of 2,100 messages, of which the daemon gives only the last two, and reads the
 * saved file back. The rest has to come from a real test database, page by page, and join the
 * daemon's items without a gap or a repeat.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { Dialogs } from '../../../platform/contract.ts'
import type { ThreadItem } from '../../../shared/daemon/thread-items.ts'
import { LOCAL_USER_ID } from '../../../shared/identifiers.ts'
import type { MessagePart } from '../../../shared/tasks/message-parts.ts'
import { startTestTask, testDatabases } from '../../db/databases.fixture.ts'
import { appendMessage } from '../../db/index.ts'
import { exportTranscript } from './export-transcript.ts'
import type { Transcripts } from './transcripts.ts'

test('a task with more entries than the daemon gives at once is exported from its beginning', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-export-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const stores = testDatabases()
  startTestTask(stores, 'task')
  const said = (at: number): MessagePart[] => [{ v: 1, type: 'text', text: `Message ${at}` }]
  // The pages hold 1000, 1000 and 100 messages, so the export has to go on past two full ones. The
  // time equals the number, which makes the join easy to follow: stored messages before 2099 are
  // taken, and 2099 and 2100 come from the daemon.
  for (let at = 1; at <= 2100; at++)
    appendMessage(stores.app, { conversationId: 'task', authorId: LOCAL_USER_ID, parts: said(at) }, at)
  const item = (at: number): ThreadItem => ({
    id: `item ${at}`,
    turnId: 'turn',
    createdAt: at,
    type: 'userMessage',
    parts: said(at),
  })

  const path = join(folder, 'task.md')
  await exportTranscript('task', {
    db: stores.app,
    transcripts: { items: async () => [item(2099), item(2100)] } as unknown as Transcripts,
    dialogs: { saveFile: async () => path } as unknown as Dialogs,
  })
  // Comparing the whole sequence also catches pages that were put together in the wrong order.
  const numbers = readFileSync(path, 'utf8').match(/(?<=Message )\d+/g)
  expect(numbers).toEqual(Array.from({ length: 2100 }, (_, index) => `${index + 1}`))
})
