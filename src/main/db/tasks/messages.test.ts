/*
 * Exercises the message store on databases that are set up again, with one task, before each test.
 * The tests write through `append` and read back single records, or pages that `sequences` reduces
 * to their numbers. Where the store's functions cannot bring about a state, such as a damaged
 * column or a gap in the numbers, a test runs SQL directly.
 */
import { beforeEach, expect, test } from 'vitest'
import { LOCAL_AGENT_ID, LOCAL_USER_ID } from '../../../shared/identifiers.ts'
import type { MessagePart } from '../../../shared/tasks/message-parts.ts'
import { startTestTask, testDatabases } from '../databases.fixture.ts'
import type { DbHandle } from '../sqlite/handle.ts'
import { getConversation } from './conversations.ts'
import {
  appendMessage,
  deleteMessagesForTurns,
  getMessage,
  listMessages,
  type NewMessage,
} from './messages.ts'

let db: DbHandle
beforeEach(() => {
  const stores = testDatabases()
  db = stores.app
  startTestTask(stores, 'task')
})

const append = (message: Partial<NewMessage> = {}, at?: number) =>
  appendMessage(db, { conversationId: 'task', authorId: LOCAL_USER_ID, parts: [], ...message }, at)
const sequences = (page = {}) => listMessages(db, 'task', page).map(message => message.sequence)

test('a message reads back as it was written, and counts as activity of its task', () => {
  const written = append(
    {
      authorId: LOCAL_AGENT_ID,
      parts: [{ v: 1, type: 'text', text: 'Hello', origin: 'mission' }],
      suggestedReplies: ['Hi'],
      reactions: { heart: ['org:local:user'] },
      threadId: 'gone',
      turnId: 'gone too',
    },
    77,
  )
  expect(getMessage(db, written.id)).toEqual(written)
  expect(written).toMatchObject({ sequence: 1, threadId: 'gone', createdAt: 77, remoteAuthorProfile: null })
  expect(getConversation(db, 'task')?.updatedAt).toBe(77)
})

test('a part that the format does not know is refused before anything changes', () => {
  const parts = [{ v: 2, type: 'text', text: 'x' }] as unknown as MessagePart[]
  expect(() => append({ parts }, 99)).toThrow()
  expect(() => append({ authorId: 'nobody' }, 99)).toThrow('FOREIGN KEY')
  // The bad part fails in the schema before the transaction opens, the unknown author at the
  // insert within it. Neither leaves a row, and the task keeps its time of 1 instead of 99.
  expect([sequences(), getConversation(db, 'task')?.updatedAt]).toEqual([[], 1])
})

test('one damaged column hides no message', () => {
  const { id } = append({ parts: [{ v: 1, type: 'text', text: 'x' }], suggestedReplies: ['y'] })
  // Two kinds of damage: the parts are valid JSON but lack the path and type of an image, while
  // the reactions do not parse at all.
  db.exec(`UPDATE messages SET parts = '[{"v":1,"type":"image"}]', reactions = '{'`)
  expect(getMessage(db, id)).toMatchObject({ parts: [], reactions: {}, suggestedReplies: ['y'] })
})

test('pages run from the newest backwards, or forwards from a message', () => {
  for (let count = 0; count < 5; count++) append()
  expect(sequences({ limit: 2 })).toEqual([4, 5])
  expect(sequences({ limit: 2, beforeSequence: 4 })).toEqual([2, 3])
  expect(sequences({ limit: 2, afterSequence: 0 })).toEqual([1, 2])
  expect(sequences({ limit: 9, afterSequence: 2, beforeSequence: 5 })).toEqual([3, 4])
  db.exec('DELETE FROM messages WHERE sequence = 2')
  // The highest number left is 5, so the next is 6; the gap at 2 is not filled.
  expect(append().sequence).toBe(6)
})

test('messages go with their turns, and those without a turn stay', () => {
  for (const turnId of ['t1', 't2', 't3', null]) append({ threadId: 'thread', turnId })
  append({ threadId: 'other', turnId: 't1' })
  // An empty list matches nothing. With `t1` only message 1 goes: message 5 names the same turn
  // but in another thread, and the null turn of message 4 matches no list.
  expect([deleteMessagesForTurns(db, 'thread', []), deleteMessagesForTurns(db, 'thread', ['t1'])]).toEqual([
    0, 1,
  ])
  expect(sequences()).toEqual([2, 3, 4, 5])
})
