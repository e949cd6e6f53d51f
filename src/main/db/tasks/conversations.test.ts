/*
 * Runs the functions for tasks and threads against test databases: creation, list order and
 * filters, attendance, usage totals and deletion. `stores` and `db` are set anew before each test,
 * and `db` is the `app` database of `stores`, so what the fixture writes through one is read
 * through the other. Where time matters, small numbers are passed in, which makes the order and
 * the stored times exact.
 */
import { beforeEach, expect, test } from 'vitest'
import { LOCAL_AGENT_ID, LOCAL_USER_ID } from '../../../shared/identifiers.ts'
import { verifyChain } from '../audit/verify-audit-chain.ts'
import { startTestTask, testDatabases } from '../databases.fixture.ts'
import type { EntityStores } from '../entities.ts'
import type { DbHandle } from '../sqlite/handle.ts'
import { recordUsageEvent } from '../usage-events.ts'
import {
  createConversation,
  getConversation,
  listConversations,
  setConversationArchived,
} from './conversations.ts'
import { deleteConversation } from './delete-conversation.ts'
import { appendMessage } from './messages.ts'
import { enqueueQueuedTurn } from './queued-turns.ts'
import {
  addThreadUsage,
  getThread,
  getThreadForMember,
  insertThreadRow,
  listThreads,
  setThreadAttended,
} from './threads.ts'

let stores: EntityStores
let db: DbHandle
beforeEach(() => {
  stores = testDatabases()
  db = stores.app
})

test('a task starts with its thread and both members', () => {
  const { conversation, thread, members } = startTestTask(stores, 'a', 5, {
    modelAlias: 'pro',
    effort: 'xhigh',
  })
  expect(conversation).toMatchObject({
    id: 'a',
    webEnabled: false,
    assistantProfile: 'general',
    updatedAt: 5,
  })
  expect(thread).toMatchObject({
    attended: true,
    modelAlias: 'pro',
    effort: 'xhigh',
    path: 'threads/thread of a',
  })
  // The default sort compares the pairs as text, so the check does not depend on the order in
  // which the members are returned.
  expect(members.map(({ entityId, threadId }) => [entityId, threadId]).sort()).toEqual([
    [LOCAL_AGENT_ID, 'thread of a'],
    [LOCAL_USER_ID, null],
  ])
  expect(getThreadForMember(db, 'a', LOCAL_AGENT_ID)).toEqual(thread)
  // The person's member row names no thread, so there is none to find.
  expect(getThreadForMember(db, 'a', LOCAL_USER_ID)).toBeUndefined()
})

test('a task whose thread is taken leaves nothing behind', () => {
  startTestTask(stores, 'a')
  // Task b asks for the thread id that task a already holds. The check after it shows that the
  // failure also undoes the row of the task itself.
  expect(() => startTestTask(stores, 'b', 1, { threadId: 'thread of a' })).toThrow('threads.id')
  expect(getConversation(db, 'b')).toBeUndefined()
})

test('tasks are listed by their last activity, without the archived ones', () => {
  // `entries` yields the index first, so a, b and c start at the times 0, 1 and 2.
  for (const [at, id] of ['a', 'b', 'c'].entries()) startTestTask(stores, id, at)
  // Archiving also moves `updated_at`, here to 7, which puts b first once archived tasks are
  // included.
  setConversationArchived(db, 'b', true, 7)
  const ids = (filter = {}) => listConversations(db, filter).map(task => task.id)
  expect(ids()).toEqual(['c', 'a'])
  expect(ids({ includeArchived: true })).toEqual(['b', 'c', 'a'])
  // The bound is exclusive: a at 0 passes, c at 2 does not, and b is archived.
  expect(ids({ updatedBefore: 2 })).toEqual(['a'])
  // A limit of 0 is raised to 1, so the newest task still comes back.
  expect(ids({ limit: 0 })).toEqual(['c'])
  expect(ids({ projectId: 'none' })).toEqual([])
})

test('a pinned thread comes before every other', () => {
  for (const [at, id] of ['old', 'middle', 'new'].entries()) insertThreadRow(db, { id, cwd: '/' }, at)
  // This thread is the latest of all, so its absence from the result shows that the filter by kind
  // works.
  insertThreadRow(db, { id: 'run', kind: 'eval', cwd: '/' }, 9)
  // "old" has the earliest time, so only the pin can bring it to the front.
  db.exec("UPDATE threads SET pinned_at = 1 WHERE id = 'old'")
  expect(listThreads(db, { kind: 'user' }).map(thread => thread.id)).toEqual(['old', 'new', 'middle'])
})

test('only a thread that somebody can watch becomes attended', () => {
  // On insert, the wish for an attended automation thread is dropped without an error. The setter
  // below does not soften it and runs into the table's constraint.
  expect(insertThreadRow(db, { id: 'auto', kind: 'automation', attended: true, cwd: '/' }).attended).toBe(
    false,
  )
  expect(() => setThreadAttended(db, 'auto', true)).toThrow('ck_threads_unattended')
  expect(insertThreadRow(db, { id: 'user', cwd: '/' }).attended).toBe(false)
  setThreadAttended(db, 'user', true, 44)
  expect(getThread(db, 'user')).toMatchObject({ attended: true, updatedAt: 44 })
})

test('usage adds up in whole units', () => {
  insertThreadRow(db, { id: 't', cwd: '/' })
  // The fraction is cut off, not rounded: 10.9 and 1 add up to 11, where rounding would give 12.
  addThreadUsage(db, 't', { inputTokens: 10.9, costMicroUsd: 5 })
  addThreadUsage(db, 't', { inputTokens: 1, outputTokens: 2 })
  expect(getThread(db, 't')).toMatchObject({
    totalInputTokens: 11,
    totalOutputTokens: 2,
    totalCostMicroUsd: 5,
  })
})

test('deleting a task takes what hangs off it, keeps its child tasks and costs, and is recorded', async () => {
  startTestTask(stores, 'a')
  // The child names a as its parent, so deleting a has to deal with that link.
  createConversation(db, { id: 'child', createdByEntityId: LOCAL_USER_ID, parentConversationId: 'a' })
  const threadId = 'thread of a'
  // Two messages keep `messagesDeleted` apart from the other counts, which are 1 or 0.
  for (let count = 0; count < 2; count++)
    appendMessage(db, { conversationId: 'a', authorId: LOCAL_USER_ID, parts: [] })
  enqueueQueuedTurn(db, { conversationId: 'a', threadId, clientMessageId: 'm', parts: [] })
  const counts = { inputTokens: 1, outputTokens: 1, cacheReadInputTokens: 0, cacheCreationInputTokens: 0 }
  recordUsageEvent(db, {
    at: 1,
    threadId,
    turnId: 't',
    model: 'm',
    ...counts,
    microUsd: 9,
    source: 'own_key',
  })

  expect(deleteConversation(db, 'a', 50)).toEqual({
    deleted: true,
    messagesDeleted: 2,
    ftsRowsDeleted: 0,
    threadsDeleted: 1,
    auditSeq: 1,
    threadIds: [threadId],
  })
  // The queued turn belonged to the deleted task and its thread, and goes with them.
  expect(db.all('SELECT * FROM queued_turns')).toEqual([])
  // Here only the link is cleared: the child stays without a parent, and the usage event below
  // keeps its 9 micro-USD without a thread.
  expect(getConversation(db, 'child')?.parentConversationId).toBeNull()
  expect(db.all('SELECT thread_id, micro_usd FROM usage_events')).toEqual([{ thread_id: null, micro_usd: 9 }])
  expect(db.all('SELECT at, subject, payload FROM audit_log')).toEqual([
    {
      at: 50,
      subject: 'conversation:a',
      payload: '{"conversationId":"a","threadIds":["thread of a"],"messagesDeleted":2,"ftsRowsDeleted":0}',
    },
  ])
  // A second deletion finds no task but still adds an entry to the audit log, hence the sequence
  // number 2.
  expect(deleteConversation(db, 'a')).toMatchObject({ deleted: false, threadIds: [], auditSeq: 2 })
  // With two entries in the log, the check also covers the step from one to the next.
  expect((await verifyChain(db)).ok).toBe(true)
})
