/*
 * Checks that `runInWorker` rejects when its job is aborted, throws or exits without a message,
 * and that an abort really ends the thread.
 */
import { expect, test } from 'vitest'
import { runInWorker } from './run-in-worker.ts'

test('a stop ends a job that never yields', async () => {
  const counter = new Int32Array(new SharedArrayBuffer(4))
  const stop = new AbortController()
  const script =
    "const { workerData } = require('node:worker_threads'); for (;;) Atomics.add(workerData, 0, 1)"
  const job = runInWorker(script, counter, stop.signal)
  await expect.poll(() => Atomics.load(counter, 0)).not.toBe(0)
  stop.abort(new Error('Stopped.'))
  await expect(job).rejects.toThrow('Stopped.')
  // Each poll swaps in 0, so reading 0 back means nothing was added since the previous poll: the
  // loop has stopped.
  await expect.poll(() => Atomics.exchange(counter, 0, 0)).toBe(0)
})

test.each([
  ['throw new Error("Broken.")', 'Broken.'],
  ['process.exit()', 'without an answer'],
])('a worker that does %s fails its job', async (script, message) => {
  await expect(runInWorker(script, null)).rejects.toThrow(message)
})
