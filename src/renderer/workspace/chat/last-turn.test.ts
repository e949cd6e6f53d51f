import { expect, test } from 'vitest'
import type { UserMessageItem } from '../../../shared/daemon/thread-items.ts'
import type { ArtifactRef } from '../../../shared/tasks/message-parts.ts'
import { partsOf } from '../composer/composed-message.ts'
import { lastUserMessages, retryParts } from './last-turn.ts'

const files = (count: number) => Array.from({ length: count }, (_, id) => ({ id: `${id}` }) as ArtifactRef)
const message = (turnId: string, text: string, attachments = files(0)): UserMessageItem => ({
  type: 'userMessage',
  id: text,
  turnId,
  createdAt: 0,
  parts: partsOf({ text, attachments }),
})

test.each([
  [
    ['a', 'b'],
    ['second', 'steering'],
  ],
  [[], ['second', 'steering']],
  [['a', 'b', 'just begun'], []],
])('with the turns %j the last messages are %j', (turns, ids) => {
  const items = [message('a', 'first'), message('b', 'second'), message('b', 'steering')]
  expect(lastUserMessages({ items, turns: turns.map(id => ({ id })) }).map(({ id }) => id)).toEqual(ids)
})

test('a retry joins its texts only when its parts would be too many', () => {
  const retry = (count: number) => retryParts([message('a', 'Bake', files(count)), message('a', 'Rye')])
  expect(retry(18)).toHaveLength(20)
  expect(retry(19)).toEqual(partsOf({ text: 'Bake\n\nRye', attachments: files(19) }))
})
