import { expect, onTestFinished, test } from 'vitest'
import type { ProviderMessage } from '../contracts.ts'
import { threadFixture } from '../thread.fixture.ts'
import { forgetSummarized, historyForModel } from './history-for-model.ts'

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

function threadWith(providerMessages: ProviderMessage[], failures: Record<string, object>) {
  const { state, turn, remove } = threadFixture()
  onTestFinished(remove)
  state.providerMessages = providerMessages
  for (const id of ['one', 'two', 'three']) state.turns.set(id, { ...turn, id, ...failures[id] })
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
  const state = threadWith(history, { two: { status: 'failed', error: 'refusal:cyber' } })
  forgetSummarized(state)
  expect(historyForModel(state)).toEqual([asked('one'), thought, asked('three')])
})

test.each([
  [400, '400 messages.0.content.0.pdf.source.base64.data: The PDF specified is password protected.'],
  [413, '413 Request exceeds the maximum size'],
])(
  'a request without new files that is refused with %i may have failed over an older one',
  (errorStatus, error) => {
    const file = { type: 'ostrel_artifact', artifact: { name: 'locked.pdf' } }
    const shown: ProviderMessage = { role: 'user', content: [file], inputOf: 'one' }
    const state = threadWith([shown, asked('two'), asked('three')], {
      two: { status: 'failed', errorStatus, error },
    })
    const [first, ...rest] = historyForModel(state)
    expect(first?.content).toEqual([{ type: 'text', text: expect.stringContaining('"locked.pdf"') }])
    expect(rest).toEqual([asked('two'), asked('three')])
  },
)

test('after a request that was refused, no thought from before it is sent again', () => {
  const state = threadWith([asked('one'), thought, asked('two'), asked('three'), thought], {
    two: { status: 'failed', errorStatus: 400 },
  })
  const spoken = answer({ type: 'text', text: 'Yes.' })
  expect(historyForModel(state)).toEqual([asked('one'), spoken, asked('two'), asked('three'), thought])
})
