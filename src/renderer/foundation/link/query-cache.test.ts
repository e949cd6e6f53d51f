/*
 * Checks the scheduler that the query cache installs: a mutation's listener hears of the pending
 * state within a microtask.
 */
import { MutationObserver, notifyManager } from '@tanstack/react-query'
import { expect, onTestFinished, test, vi } from 'vitest'
import { queryClient } from './query-cache.ts'

test('a button hears that it is busy before any timer fires, and so before the second click of a double click', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const button = new MutationObserver(queryClient, { mutationFn: () => new Promise(() => {}) })
  const heard = vi.fn()
  // As components subscribe.
  button.subscribe(notifyManager.batchCalls(({ isPending }) => heard(isPending)))
  void button.mutate()
  // The faked clock is never advanced, so news put off to a timeout would still be missing here.
  await Promise.resolve()
  expect(heard).toHaveBeenCalledWith(true)
})
