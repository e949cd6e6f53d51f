import { expect, test } from 'vitest'
import { dynamicToolResult } from './tool-call.ts'

test.each([
  ['a record of the longest length', { body: 'x'.repeat(47_989) }, /^{.*x"}$/],
  ['a longer record', { body: 'x'.repeat(47_990), nextCursor: 'c' }, /^This answer .* cut off\. {.*x…$/],
  ['a long text', 'x'.repeat(48_001), /^x*…$/],
])('%s says that its end is cut off only where it is, at the start', (_, value, text) => {
  const [item] = dynamicToolResult(true, value).contentItems
  expect(item).toMatchObject({ text: expect.stringMatching(text) })
  expect(item).toHaveProperty('text.length', 48_000)
})
