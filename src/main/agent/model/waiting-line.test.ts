/*
 * Checks that a waiting line asks its callers in order of arrival when the condition belongs to
 * the caller.
 */
import { expect, test } from 'vitest'
import { WaitingLine } from './waiting-line.ts'

test('a place that is left goes to who waits longest, and to nobody besides', async () => {
  const line = new WaitingLine()
  let isFree = true
  const entered: string[] = []
  const enter = async (name: string) => {
    // Tests and takes the place in one step, so when advance() asks the third right after the
    // second, it is already gone.
    const takePlace = () => {
      if (!isFree) return false
      isFree = false
      return true
    }
    if (await line.wait(takePlace, new AbortController().signal)) entered.push(name)
  }
  await enter('first')
  void enter('second')
  void enter('third')
  isFree = true
  line.advance()
  void enter('newcomer')
  await new Promise(resolve => setImmediate(resolve))
  expect(entered).toEqual(['first', 'second'])
})
