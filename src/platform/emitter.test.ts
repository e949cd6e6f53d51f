import { expect, test } from 'vitest'
import { Emitter } from './emitter.ts'
import { log, setLog } from './log.ts'

test('listeners run in their order, without those taken away meanwhile, and past one that fails', () => {
  const events = new Emitter<{ now: number }>()
  const seen: string[] = []
  events.once('now', at => seen.push(`once ${at}`))
  events.on('now', () => {
    seen.push('removes')
    remove()
    events.on('now', () => seen.push('late'))
  })
  const remove = events.on('now', () => seen.push('removed'))
  events.on('now', () => {
    throw new Error('fails')
  })
  events.on('now', at => seen.push(`last ${at}`))

  events.raise('now', 1)
  expect(seen).toEqual(['once 1', 'removes', 'last 1'])
  events.clear('now')
  events.raise('now', 2)
  expect(seen).toHaveLength(3)

  // The log has waited for its reader.
  log('info', 'platform.after')
  const lines: unknown[][] = []
  setLog((...line) => lines.push(line))
  log('info', 'platform.later')
  expect(lines).toEqual([
    ['error', 'platform.listener_failed', { name: 'now', error: expect.stringContaining('Error: fails') }],
    ['info', 'platform.after', {}],
    ['info', 'platform.later', {}],
  ])
})
