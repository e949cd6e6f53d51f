/*
 * Checks the queue of waiting messages with two tasks, `a` and `b`, each with a thread of its own.
 * It covers repeated sending, removal, and the order under equal or backward times.
 */
import { beforeEach, expect, test } from 'vitest'
import { startTestTask, testDatabases } from '../databases.fixture.ts'
import type { DbHandle } from '../sqlite/handle.ts'
import {
  clearQueuedTurns,
  deleteQueuedTurn,
  enqueueQueuedTurn,
  listQueuedThreadIds,
  listQueuedTurns,
  peekQueuedTurn,
} from './queued-turns.ts'

let db: DbHandle
beforeEach(() => {
  const stores = testDatabases()
  db = stores.app
  for (const id of ['a', 'b']) startTestTask(stores, id)
})

const enqueue = (task: string, clientMessageId: string, at: number, id?: string) =>
  enqueueQueuedTurn(
    db,
    {
      id,
      conversationId: task,
      threadId: `thread of ${task}`,
      clientMessageId,
      parts: [{ v: 1, type: 'text', text: 'x' }],
    },
    at,
  )

test('a message sent twice waits once, wherever it was sent', () => {
  const first = enqueue('a', 'one', 1)
  enqueue('a', 'two', 2)
  expect([first.position, enqueue('a', 'two', 3).position]).toEqual([1, 2])
  // Client message ids are matched across all threads, so sending `one` to task `b` returns the
  // entry waiting in `a`, and `b` queues nothing.
  expect(enqueue('b', 'one', 4)).toEqual(first)
  expect(listQueuedThreadIds(db)).toEqual(['thread of a'])

  expect([deleteQueuedTurn(db, first.item.id), deleteQueuedTurn(db, first.item.id)]).toEqual([true, false])
  expect(enqueue('a', 'two', 5).position).toBe(1)
  expect([clearQueuedTurns(db, 'thread of a'), peekQueuedTurn(db, 'thread of a')]).toEqual([1, undefined])
})

test('turns keep their order within one millisecond, and when the clock is set back', () => {
  enqueue('a', 'one', 1, 'y')
  expect(enqueue('a', 'two', 1, 'x').position).toBe(2)
  enqueue('a', 'three', 0, 'z')
  // The given times 1, 1, 0 are stored as 1, 2, 3, each at least one past the newest in the
  // thread. Otherwise `z` would lead and `x` would precede `y`.
  expect(listQueuedTurns(db, 'thread of a').map(turn => turn.id)).toEqual(['y', 'x', 'z'])
  expect(listQueuedTurns(db, 'thread of a', 2.7)).toHaveLength(2)
})
