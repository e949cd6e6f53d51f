/*
 * Checks how a thread's timeline and message parts become what the model reads. Both tests compare
 * whole lists, so a missing, extra or misplaced entry fails them.
 */
import { expect, onTestFinished, test } from 'vitest'
import type { ThreadItem } from '../../shared/daemon/thread-items.ts'
import type { ArtifactRef } from '../../shared/tasks/message-parts.ts'
import { threadFixture } from '../thread.fixture.ts'
import { providerContentFromParts, providerHistoryBeforeTurn } from './provider-history.ts'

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

test('each picture comes behind its name, which its own block cannot hold', () => {
  const [first, plan, second] = [
    { name: 'IMG_1.jpg', format: 'image' },
    { name: 'plan.pdf', format: 'pdf' },
    { name: 'IMG_2.jpg', format: 'image' },
  ] as ArtifactRef[]
  const parts = [first, plan, second].flatMap(artifact =>
    artifact ? ({ v: 1, type: 'artifact', artifact } as const) : [],
  )
  // No part holds words, so no text block leads the list. The pdf stands alone because only the
  // image format gets a name before it.
  expect(providerContentFromParts(parts)).toEqual([
    { type: 'text', text: 'IMG_1.jpg:' },
    { type: 'ostrel_artifact', artifact: first },
    { type: 'ostrel_artifact', artifact: plan },
    { type: 'text', text: 'IMG_2.jpg:' },
    { type: 'ostrel_artifact', artifact: second },
  ])
})
