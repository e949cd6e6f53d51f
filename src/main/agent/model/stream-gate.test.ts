/*
 * Checks the order in which a gate with a single place lets callers in.
 */
import { expect, test } from 'vitest'
import { StreamGate } from './stream-gate.ts'

test('a place that is left goes to who waits longest, and to nobody besides', async () => {
  const gate = new StreamGate(1)
  const entered: string[] = []
  const enter = async (name: string) => {
    const leave = await gate.enter(new AbortController().signal)
    entered.push(name)
    return leave
  }
  const leave = await enter('first')
  void enter('second')
  void enter('third')
  leave?.()
  void enter('newcomer')
  // Lets all pending promise steps run first, so a caller wrongly let in would already be in the
  // list.
  await new Promise(resolve => setImmediate(resolve))
  expect(entered).toEqual(['first', 'second'])
})
