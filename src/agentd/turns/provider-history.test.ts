import { expect, onTestFinished, test } from 'vitest'
import type { ThreadItem } from '../../shared/daemon/thread-items.ts'
import { threadFixture } from '../thread.fixture.ts'
import { providerHistoryBeforeTurn } from './provider-history.ts'

test('the history that is made anew holds every answer, also one that was never marked as final', () => {
  const { state, store, remove } = threadFixture()
  onTestFinished(remove)
  const said = [
    ['first', 'commentary', 'I look.'],
    ['first', 'commentary', 'Rye it is.'],
    ['first', 'final', ''],
    ['second', 'final', 'Spelt it is.'],
    ['present', 'final', 'Oats.'],
  ]
  for (const [index, [turnId, phase, text]] of said.entries()) {
    store.putItem(state, {
      id: `${index}`,
      turnId,
      createdAt: 0,
      type: 'agentMessage',
      phase,
      text,
    } as ThreadItem)
  }
  expect(providerHistoryBeforeTurn(state, 'present').map(({ content: [block] }) => block?.text)).toEqual([
    'Rye it is.',
    'Spelt it is.',
  ])
})
