/*
 * Checks savedRunNote against test databases, with one table row for each history of the source
 * task. A row's messages go into task source, which is then saved and run in conversation run. The
 * note for that run must match word for word, so a quoted file name would fail too.
 */
import { expect, test } from 'vitest'
import { LOCAL_AGENT_ID, LOCAL_USER_ID } from '../../../shared/identifiers.ts'
import type { MessagePart, TextOrigin } from '../../../shared/tasks/message-parts.ts'
import { startTestTask, testDatabases } from '../../db/databases.fixture.ts'
import { appendMessage, claimRun, createSavedTask, startRun } from '../../db/index.ts'
import { savedRunNote } from './saved-run-note.ts'

const text = (words: string, origin?: TextOrigin): MessagePart => ({
  v: 1,
  type: 'text',
  text: words,
  origin,
})
const file: MessagePart = { v: 1, type: 'file', path: '/sales.csv', name: 'sales.csv', bytes: 1 }

// Later words count only if they differ from the first message's: a second "Report" adds nothing,
// "With the returns" does. A file counts even in the first message, while new words of mission
// origin do not.
test.each<[string, MessagePart[][], boolean]>([
  ['asked once', [[text('Report')]], false],
  ['tried again', [[text('Report')], [text('Report')]], false],
  ['corrected', [[text('Report')], [text('With the returns')]], true],
  ['given a file', [[text('Sum up the file'), file]], true],
  ['continued by its Mission', [[text('Report')], [text('Continue', 'mission')]], false],
])('the run of a task that was %s is told to look there only if that tells it more', (_, asked, isTold) => {
  const stores = testDatabases()
  const db = stores.app
  for (const id of ['source', 'run']) startTestTask(stores, id)
  for (const parts of asked)
    for (const authorId of [LOCAL_USER_ID, LOCAL_AGENT_ID])
      appendMessage(db, { conversationId: 'source', authorId, parts })
  const saved = createSavedTask(db, {
    sourceConversationId: 'source',
    title: 'Report',
    instruction: 'Report',
    workspacePath: null,
    webEnabled: false,
    modelAlias: null,
  })
  // Ties the claimed run to conversation run, where savedRunNote looks for it; with no open run
  // there it returns undefined.
  startRun(db, claimRun(db, saved, 1)?.id ?? '', 'run')
  const more =
    ' It repeats only the first message of task source: read_task shows what the person corrected there and which files they attached. Those are not here.'
  expect(savedRunNote(db, 'run')).toBe(`This is a run of a saved task.${isTold ? more : ''}`)
})
