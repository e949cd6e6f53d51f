/*
 * Tests task search against a real database: each test starts tasks, adds messages, and compares
 * the ids found, in order. The order matters as much as the hits, since titles rank above messages
 * and ties fall to the latest activity. A test task's name serves as its id, and usually as its
 * title too.
 */
import { beforeEach, expect, test } from 'vitest'
import { LOCAL_USER_ID } from '../../shared/identifiers.ts'
import { startTestTask, testDatabases } from './databases.fixture.ts'
import type { EntityStores } from './entities.ts'
import { type ArchiveState, searchConversations, toMatchQuery } from './search.ts'
import { transaction } from './sqlite/handle.ts'
import { setConversationArchived, setConversationTitle } from './tasks/conversations.ts'
import { deleteConversation } from './tasks/delete-conversation.ts'
import { appendMessage } from './tasks/messages.ts'

let stores: EntityStores
beforeEach(() => {
  stores = testDatabases()
})

const say = (conversationId: string, text: string, at = 1) =>
  appendMessage(
    stores.app,
    { conversationId, authorId: LOCAL_USER_ID, parts: [{ v: 1, type: 'text', text }] },
    at,
  )
/**
 * An omitted state or limit reaches the search as undefined, so its own defaults apply: active
 * tasks, 20 at most.
 */
const found = (query: string, state?: ArchiveState, limit?: number) =>
  searchConversations(stores.app, query, state, limit).map(hit => hit.conversationId)

// Quotes, colons and stars only separate words, and `OR` is quoted like the rest. Of the twenty
// words in the last row sixteen are kept, and the star follows the last one kept.
test.each([
  ['budget, Q3 rep', '"budget" AND "Q3" AND "rep"*'],
  ['a" OR title:b*', '"a" AND "OR" AND "title" AND "b"*'],
  ['snake_case Größe', '"snake_case" AND "Größe"*'],
  ['re\u0301sume\u0301', '"r\u00e9sum\u00e9"*'],
  ['हिन्दी', '"हिन्दी"*'],
  ['?! …', undefined],
  ['w '.repeat(20), `${Array(16).fill('"w"').join(' AND ')}*`],
])('what a person types is only ever words: %s', (typed, query) => {
  expect(toMatchQuery(typed)).toBe(query)
})

test('a task is found by the forms of its words, its title before its messages', () => {
  startTestTask(stores, 'Quarterly report')
  startTestTask(stores, 'Other', 2)
  startTestTask(stores, 'untitled', 3, { title: null })
  say('Other', 'He runs the café; the quarterly report is done')
  say('untitled', 'Nothing here')
  say('untitled', 'a report \u0002of\u0003 many runs')

  expect(found('rep')).toEqual(['Quarterly report', 'untitled', 'Other'])
  // Only the last word may be a beginning. Here `rep` comes first, so it would have to occur as a
  // whole word.
  expect(found('rep quarterly')).toEqual([])
  expect(found('running')).toEqual(['untitled', 'Other'])
  expect(found('cafe')).toEqual(['Other'])
  // A title hit has no snippet, a null title gets a substitute, and the control characters written
  // above are gone from the text.
  expect(searchConversations(stores.app, 'report')).toMatchObject([
    { title: 'Quarterly report', snippet: '' },
    { title: 'Untitled task', snippet: 'a report of many runs' },
    { title: 'Other' },
  ])
})

test('words of scripts without spaces are found inside a phrase, also beside others', () => {
  startTestTask(stores, '株式会社山田の請求書', 1)
  startTestTask(stores, '報告書_最終', 1)
  startTestTask(stores, 'Yamada', 2)
  startTestTask(stores, 'Thai', 3)
  say('Yamada', 'The invoices of 株式会社山田 are here')
  say('Thai', 'กรุณาส่งใบแจ้งหนี้ค่าไฟ')

  expect(found('山田')).toEqual(['株式会社山田の請求書', 'Yamada'])
  // One text must hold both parts. The message of `Yamada` has the name but not the word for
  // invoice.
  expect(found('請求書 山田')).toEqual(['株式会社山田の請求書'])
  expect(found('山田 invoice')).toEqual(['Yamada'])
  expect(found('山田 estimate')).toEqual([])
  expect(found('報告書_最終')).toEqual(['報告書_最終'])
  expect(found('แจ้งหนี้')).toEqual(['Thai'])
  // The match starts at character 19 of the message. That is within the first 30, so the snippet
  // begins at the start of the text, without an ellipsis.
  expect(searchConversations(stores.app, '会社').map(hit => hit.snippet)).toEqual([
    '',
    'The invoices of 株式会社山田 are here',
  ])
})

test('the index follows what is renamed, edited and deleted', () => {
  startTestTask(stores, 'Alpha')
  startTestTask(stores, 'Beta')
  const { id } = say('Beta', 'first draft')
  setConversationTitle(stores.app, 'Alpha', 'Gamma')
  const parts = JSON.stringify([
    { v: 1, type: 'text', text: 'second' },
    { type: 'file' },
    { type: 'text', text: 'try' },
  ])
  // Written past the app's functions, so only the database's own triggers can bring the index up
  // to date. The words of both text parts must be found together, though a part without text lies
  // between them.
  stores.app.prepare('UPDATE messages SET parts = ? WHERE id = ?').run(parts, id)
  expect(['alpha', 'gamma', 'draft', 'second try'].map(query => found(query))).toEqual([
    [],
    ['Alpha'],
    [],
    ['Beta'],
  ])
  deleteConversation(stores.app, 'Beta')
  expect(found('second')).toEqual([])
  // A damaged message must stay writable.
  say('Alpha', 'whole')
  stores.app.exec(`UPDATE messages SET parts = 'no JSON'`)
  // Valid JSON this time, but its element is a string and not a part. Both updates must succeed,
  // and the string must not be indexed.
  stores.app.exec(`UPDATE messages SET parts = '["no part"]'`)
  expect(found('part')).toEqual([])
})

test('without a word to look for, the latest tasks of the state are listed', () => {
  // The position serves as the time, so `c` is the latest until archiving at 9 puts `b` ahead of
  // it.
  for (const [at, id] of ['a', 'b', 'c'].entries()) startTestTask(stores, id, at)
  setConversationArchived(stores.app, 'b', true, 9)
  expect([found('', 'active'), found('?', 'archived'), found('', 'all')]).toEqual([
    ['c', 'a'],
    ['b'],
    ['b', 'c', 'a'],
  ])
  expect([found('b', 'active'), found('b', 'archived'), found('b', 'all')]).toEqual([[], ['b'], ['b']])
  // A limit of 0 is raised to one.
  expect(found('', 'all', 0)).toHaveLength(1)
})

test('a task that mentions a word a thousand times does not hide the others', () => {
  startTestTask(stores, 'chatty')
  startTestTask(stores, 'quiet')
  const insert = stores.app.prepare(
    `INSERT INTO messages (id, conversation_id, sequence, author_id, parts, created_at)
     VALUES (?, 'chatty', ?, '${LOCAL_USER_ID}', '[{"type":"text","text":"budget"}]', 1)`,
  )
  transaction(stores.app, () => {
    for (let sequence = 1; sequence <= 1100; sequence++) insert.run(`m${sequence}`, sequence)
  })
  say('quiet', 'the budget is somewhere in this much longer message')
  startTestTask(stores, 'late')
  say('late', 'budget', 9)
  // `late` and `chatty` each have a message of just this word and so score the same; the later
  // activity decides. The longer message of `quiet` scores worse.
  expect(found('budget')).toEqual(['late', 'chatty', 'quiet'])
  expect(found('budget', 'active', 1)).toEqual(['late'])
})
