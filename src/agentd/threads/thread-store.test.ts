/*
 * Checks, with a log whose every append throws, that `publish` passes the error on but still
 * announces an item's end.
 */
import { expect, test } from 'vitest'
import type { ThreadItem } from '../../shared/daemon/thread-items.ts'
import type { ThreadState } from '../contracts.ts'
import { threadStore } from './thread-store.ts'

test('of what cannot be logged, only the end of an item is still told', () => {
  const told: string[] = []
  const fullDisk = {
    append() {
      throw new Error('ENOSPC')
    },
    remove() {},
  }
  // An empty state will do: `publish` only asks whether the thread is there.
  const store = threadStore(new Map([['t', {} as ThreadState]]), fullDisk, method => told.push(method))
  const params = { threadId: 't', item: { id: 'i' } as ThreadItem }
  expect(() => store.publish('t', 'item/started', params)).toThrow('ENOSPC')
  expect(() => store.publish('t', 'item/completed', params)).toThrow('ENOSPC')
  expect(told).toEqual(['item/completed'])
})
