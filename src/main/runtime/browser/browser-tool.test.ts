import { expect, test } from 'vitest'
import { browserAction } from './browser-arguments.ts'

test('a wait for a text that also says how long waits for the text', () => {
  expect(browserAction({ action: 'wait', wait_text: 'Order confirmed', wait_ms: 2000 })).toEqual({
    kind: 'wait',
    condition: { kind: 'text', text: 'Order confirmed' },
    timeoutMs: 2000,
  })
})
