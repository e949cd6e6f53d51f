/*
 * Runs the store of held approval cards against new test databases for each test, with the tasks
 * `a` and `b` already started. `hold` saves one and the same card under different ids, tasks and
 * times; the tests then answer, expire, cancel or archive, and compare the ids that are left.
 * Creation and expiry times are small numbers passed in, so neither order nor expiry depends on
 * the clock.
 */
import { beforeEach, expect, test } from 'vitest'
import type { PresentedApproval } from '../../../shared/tasks/approvals.ts'
import { startTestTask, testDatabases } from '../databases.fixture.ts'
import type { DbHandle } from '../sqlite/handle.ts'
import { tasksAwaitingPerson } from '../tasks/awaiting-person.ts'
import { setConversationArchived } from '../tasks/conversations.ts'
import { deleteQueuedTurn, enqueueQueuedTurn } from '../tasks/queued-turns.ts'
import { setThreadMarks } from '../tasks/threads.ts'
import {
  cancelThreadPendingEffects,
  consumePendingEffect,
  declinePendingEffect,
  getPendingEffect,
  holdPendingEffect,
  invalidateExpiredPendingEffects,
  listHeldPendingEffects,
} from './pending-effects.ts'

let db: DbHandle
beforeEach(() => {
  const stores = testDatabases()
  db = stores.app
  for (const id of ['a', 'b']) startTestTask(stores, id)
})

const token = (text: string) => ({ text, escaped: false })
/**
 * Offers wider trust in two places, `allowTaskGrant` and `grantOffer`, and starts with `held:
 * false`, so the first test can see each of the three change.
 */
const card: PresentedApproval = {
  requestId: 'x',
  kind: 'connector',
  threadId: 'thread of a',
  turnId: 'turn',
  callId: 'call',
  rung: 2,
  policyReason: 'Writes to a service',
  guardian: { risk: 'low', rationale: 'Fine', cached: false },
  fingerprint: 'f',
  action: {
    kind: 'connector',
    connector: token('notion'),
    operation: token('pages.create'),
    allowTaskGrant: true,
    inputSummary: token('{}'),
  },
  destructive: false,
  confirmationPhrase: null,
  grantOffer: { scope: 'connector', key: 'k', label: 'Allow for this task' },
  presentedAt: 1,
  acceptDecisionsAfter: 2,
  expiresAt: 3,
  counters: { session: 1, lastFiveMinutes: 1, lastHour: 1, hardStopThreshold: 20 },
  held: false,
}
/**
 * The columns follow the arguments while `presented` stays the same: a card held for `b` still
 * names the thread of `a` in its JSON. Queries go by the columns, so the `expiresAt` given here
 * counts, not the card's 3.
 */
const hold = (id: string, { task = 'a', at = 1, expiresAt = 100 } = {}) => {
  const { turnId, callId, kind, fingerprint } = card
  const threadId = `thread of ${task}`
  return holdPendingEffect(
    db,
    { id, threadId, turnId, callId, kind, fingerprint, presented: card, expiresAt },
    at,
  )
}
const ids = (effects: { id: string }[]) => effects.map(effect => effect.id)

test('a held card comes back as it was shown, without the trust it offered beyond its action', () => {
  const { presented } = hold('x')
  expect(presented).toEqual({
    ...card,
    held: true,
    grantOffer: null,
    action: { ...card.action, allowTaskGrant: false },
  })
  // Reading a card sets both offers itself, so only the raw column can show that they were not
  // stored.
  expect(db.all('SELECT presented_json FROM pending_effects')[0]?.presented_json).not.toMatch(/grant/i)
  // Holding the same id again changes nothing: the time stays 1 and does not become 50.
  expect(hold('x', { at: 50 }).createdAt).toBe(1)
  // `ON CONFLICT (id)` forgives a repeated id only; a thread that does not exist still makes the
  // insert fail.
  expect(() => hold('y', { task: 'gone' })).toThrow('FOREIGN KEY')
})

test('an effect is answered once', () => {
  hold('x')
  hold('y')
  expect(consumePendingEffect(db, 'x', 'Approved', 7)).toMatchObject({ state: 'consumed', resolvedAt: 7 })
  // The row is still there, but the update asks for `state = 'held'` and matches nothing, so the
  // first reason stays too.
  expect([consumePendingEffect(db, 'x', ''), declinePendingEffect(db, 'x', '')]).toEqual([
    undefined,
    undefined,
  ])
  expect(getPendingEffect(db, 'x')).toMatchObject({ state: 'consumed', resolutionReason: 'Approved' })
  expect(ids(listHeldPendingEffects(db))).toEqual(['y'])
})

test('effects end with their task or their time, the oldest first', () => {
  // Saved in the wrong order, because SQLite promises no order for the rows that `RETURNING`
  // gives; `settleHeld` has to sort them.
  hold('late', { at: 3 })
  hold('early', { at: 2 })
  hold('expired', { task: 'b', expiresAt: 50 })
  hold('alive', { task: 'b', expiresAt: 51 })
  // The bound is inclusive: at 50, an effect that expires at 50 has ended and one that expires at
  // 51 has not.
  expect(ids(invalidateExpiredPendingEffects(db, 'Expired', 50))).toEqual(['expired'])
  expect(ids(cancelThreadPendingEffects(db, 'thread of a', 'Stopped'))).toEqual(['early', 'late'])
  expect(cancelThreadPendingEffects(db, 'thread of a', 'Stopped')).toEqual([])
  expect(ids(listHeldPendingEffects(db))).toEqual(['alive'])
})

test('the newest effects are shown again, but for archived tasks and cards that cannot be read', () => {
  for (const at of [1, 2, 3, 4]) hold(`b${at}`, { task: 'b', at })
  hold('a', { at: 9 })
  setConversationArchived(db, 'a', true)
  // The query takes the newest two, b4 and b3, and the list is then reversed. The effect of `a`,
  // at 9, is newer still but its task is archived.
  expect(ids(listHeldPendingEffects(db, { limit: 2 }))).toEqual(['b3', 'b4'])
  // Asking for one thread does not look at the archive.
  expect(ids(listHeldPendingEffects(db, { threadId: 'thread of a' }))).toEqual(['a'])
  db.exec(
    `UPDATE pending_effects SET presented_json = replace(presented_json, '"v":1', '"v":2') WHERE id = 'b4'`,
  )
  // The limit counts rows before unreadable ones are dropped: b4 still takes one of the two
  // places, so b2 does not move up.
  expect(ids(listHeldPendingEffects(db, { limit: 2 }))).toEqual(['b3'])
  expect(consumePendingEffect(db, 'b4', '')).toBeUndefined()
})

test('a task waits for the person until their answer is with the agent, and not once it is archived', () => {
  const waiting = () => [...tasksAwaitingPerson(db)]
  hold('x')
  expect(waiting()).toEqual(['a'])
  const answer = { conversationId: 'a', threadId: 'thread of a', clientMessageId: 'x', parts: [] }
  // Queued before the effect is consumed, so there is no moment between the two at which the task
  // has nothing to wait for.
  const { item } = enqueueQueuedTurn(db, answer)
  consumePendingEffect(db, 'x', 'Approved')
  expect(waiting()).toEqual(['a'])
  deleteQueuedTurn(db, item.id)
  expect(waiting()).toEqual([])

  // Nothing is held for `b`; the mark alone makes it wait.
  setThreadMarks(db, 'thread of b', { lastError: null, awaitsHandBack: true })
  expect(waiting()).toEqual(['b'])
  setConversationArchived(db, 'b', true)
  expect(waiting()).toEqual([])
})
