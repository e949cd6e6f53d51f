/*
 * Runs the trimming of a thread's history on small hand-made histories whose turns are answered,
 * summarized, declined or refused. A state is put together from messages and a failure per turn,
 * then `forgetSummarized` or `historyForModel` is applied and the remaining messages are compared.
 * The cases cover summaries, files at fault and thoughts from before a refusal.
 */
import { expect, onTestFinished, test } from 'vitest'
import { type TurnFailure, turnFailure } from '../../shared/daemon/turn-failure.ts'
import type { ProviderMessage } from '../contracts.ts'
import { threadFixture } from '../thread.fixture.ts'
import { forgetSummarized, historyForModel } from './history-for-model.ts'

/**
 * The turn's id doubles as the text. `inputOf` opens a turn, and messages without it belong to the
 * turn before them.
 */
const asked = (inputOf: string): ProviderMessage => ({
  role: 'user',
  content: [{ type: 'text', text: inputOf }],
  inputOf,
})
const answer = (...content: ProviderMessage['content']): ProviderMessage => ({ role: 'assistant', content })
const summary = answer({ type: 'compaction', content: 'So far.' })
const thought = answer(
  { type: 'thinking', thinking: 'Hm.', signature: 'sealed' },
  { type: 'text', text: 'Yes.' },
)

function threadWith(providerMessages: ProviderMessage[], failures: Record<string, TurnFailure>) {
  const { state, turn, remove } = threadFixture()
  onTestFinished(remove)
  state.providerMessages = providerMessages
  // All three turns exist in each state, and one without an entry in `failures` has not failed.
  // The ids have to match `inputOf`, by which messages find their turn.
  for (const id of ['one', 'two', 'three']) state.turns.set(id, { ...turn, id, failure: failures[id] })
  return state
}

test('of what the provider has summarized, only the turn with the summary is kept', () => {
  const history = [asked('one'), thought, asked('two'), summary, asked('three'), thought]
  const state = threadWith(history, {})
  forgetSummarized(state)
  expect(state.providerMessages).toEqual(history.slice(2))
})

test('the summary of a turn that was declined stands for nothing', () => {
  const history = [asked('one'), thought, asked('two'), summary, asked('three')]
  // The summary is passed over because its turn was declined, so nothing is let go, and turn one
  // is still there when turn two is taken out.
  const state = threadWith(history, { two: { kind: 'declined' } })
  forgetSummarized(state)
  expect(historyForModel(state)).toEqual([asked('one'), thought, asked('three')])
})

test.each([
  [400, '400 messages.0.content.0.pdf.source.base64.data: The PDF specified is password protected.'],
  [400, '400 Could not process image'],
  [413, '413 Request exceeds the maximum size'],
])(
  'a request without new files that is refused with %i may have failed over an older one',
  (status, error) => {
    const file = { type: 'ostrel_artifact', artifact: { name: 'locked.pdf' } }
    const shown: ProviderMessage = { role: 'user', content: [file], inputOf: 'one' }
    const state = threadWith([shown, asked('two'), asked('three')], {
      two: turnFailure(error, status),
    })
    // Turn two added no file of its own, so the fault is laid on the one from turn one, which a
    // text with its name replaces.
    const [first, ...rest] = historyForModel(state)
    expect(first?.content).toEqual([{ type: 'text', text: expect.stringContaining('"locked.pdf"') }])
    expect(rest).toEqual([asked('two'), asked('three')])
  },
)

test.each([
  '400 messages.3.content.1.image.source.base64.data: image exceeds 5 MB maximum',
  '400 Could not process image',
])('a picture that is refused beside the file that a tool has made goes alone: %s', error => {
  const file = (name: string, format: string) => ({ type: 'ostrel_artifact', artifact: { name, format } })
  const call = answer({ type: 'tool_use', id: 'c', name: 'create_presentation', input: {} })
  const result = { type: 'tool_result', tool_use_id: 'c', content: [file('deck.pptx', 'pptx')] }
  const made: ProviderMessage = { role: 'user', content: [result] }
  // The same `inputOf` keeps this message in turn one, so both files count as added after the last
  // answer. The first error names message 3, block 1, counted from zero, which is the photo here.
  // The second names no place, and only the format tells the photo from the deck.
  const added = asked('one')
  added.content.push(file('photo.png', 'image'))
  const history = [asked('one'), call, made, added]
  const state = threadWith(history, { one: turnFailure(error, 400) })
  const leftOut = { type: 'text', text: expect.stringContaining('"photo.png"') }
  expect(historyForModel(state)).toEqual([
    ...history.slice(0, 3),
    { ...added, content: [added.content[0], leftOut] },
  ])
})

test('after a request that was refused, no thought from before it is sent again', () => {
  // No file is involved, so the refusal costs only thoughts: the one before it goes, while the one
  // in turn three came later and stays.
  const state = threadWith([asked('one'), thought, asked('two'), asked('three'), thought], {
    two: { kind: 'invalid_request' },
  })
  const spoken = answer({ type: 'text', text: 'Yes.' })
  expect(historyForModel(state)).toEqual([asked('one'), spoken, asked('two'), asked('three'), thought])
})
