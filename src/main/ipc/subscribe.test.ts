import { expect, test } from 'vitest'
import { subscribe } from './subscribe.ts'

/** A source whose only listener the test calls. */
function source() {
  const state = { emit: (_value: number) => {}, attached: 0 }
  const attach = (emit: (value: number) => void) => {
    state.emit = emit
    state.attached++
    return () => void state.attached--
  }
  return { state, attach }
}

test('what happens while the snapshot is read follows it', async () => {
  const { state, attach } = source()
  const stop = new AbortController()
  const initial = async () => {
    state.emit(2)
    return [1]
  }
  const values = subscribe({ signal: stop.signal, attach, initial })
  expect(state.attached).toBe(0)
  expect([await values.next(), await values.next()]).toMatchObject([{ value: 1 }, { value: 2 }])
  const next = values.next()
  state.emit(3)
  expect(await next).toMatchObject({ value: 3 })
  const last = values.next()
  stop.abort()
  expect([await last, state.attached]).toEqual([{ done: true, value: undefined }, 0])
})

test('a slow reader gets the newest 4096 values', async () => {
  const { state, attach } = source()
  const values = subscribe({ signal: undefined, attach })
  const first = values.next()
  for (let value = 1; value <= 5000; value++) state.emit(value)
  expect(await first).toMatchObject({ value: 905 })
  await values.return(undefined)
  expect(state.attached).toBe(0)
})

test('a snapshot that fails disconnects the source', async () => {
  const { state, attach } = source()
  const values = subscribe({ signal: undefined, attach, initial: () => Promise.reject(new Error('gone')) })
  await expect(values.next()).rejects.toThrow('gone')
  expect(state.attached).toBe(0)
})
