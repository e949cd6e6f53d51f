/*
 * Pins down what repairHistory changes in a history, and what reconcileProviderInput puts ahead of
 * new input. Small helpers build the messages and blocks, in which a call and its result belong
 * together by id alone. A history without faults must come back with the same bytes, while a table
 * pairs faulty histories with what has to come out of them.
 */
import { expect, test } from 'vitest'
import type { ProviderBlock, ProviderMessage } from '../contracts.ts'
import { reconcileProviderInput, repairHistory, unfinishedToolResult } from './history-repair.ts'

const user = (...content: ProviderBlock[]): ProviderMessage => ({ role: 'user', content })
const agent = (...content: ProviderBlock[]): ProviderMessage => ({ role: 'assistant', content })
const said = (text: string): ProviderBlock => ({ type: 'text', text })
const call = (id: string): ProviderBlock => ({ type: 'tool_use', id, name: 'read_file', input: {} })
const result = (id: string): ProviderBlock => ({ type: 'tool_result', tool_use_id: id, content: 'ok' })
const search = (id: string): ProviderBlock => ({ type: 'server_tool_use', id, name: 'web_search', input: {} })
const found = (id: string): ProviderBlock => ({
  type: 'web_search_tool_result',
  tool_use_id: id,
  content: [],
})
/**
 * With null as content this stands for a failed summary, at which a history is not cut.
 */
const summary = (content: string | null): ProviderBlock => ({
  type: 'compaction',
  content,
  encrypted_content: 'sealed',
})
const unfinished = unfinishedToolResult

test('a history without faults goes out byte for byte', () => {
  // These look like faults but must pass: a thought without text that is signed, a search whose
  // result comes in the next message, an artifact in a result that did not fail, and a compaction
  // whose content is null rather than an empty string.
  const history = [
    user(said('Look it up.')),
    agent({ type: 'thinking', thinking: '', signature: 'sealed' }, search('s1')),
    agent(found('s1'), said('Now the file.'), call('c1'), call('c2')),
    user(result('c1'), { ...result('c2'), content: [said('drawn'), { type: 'ostrel_artifact' }] }),
    agent({ type: 'compaction', content: null, encrypted_content: null }, said('Done.')),
    user(said('Thanks.')),
  ]
  // Compared as text, because toEqual would not notice a changed order of keys.
  expect(JSON.stringify(repairHistory(history))).toBe(JSON.stringify(history))
})

/**
 * Each key completes the test's title, and each value holds the given history, then the accepted
 * one. Some repairs follow from others. The unknown mystery_tool_result is removed first, which
 * leaves search s1 without an answer, so it goes too once the person has spoken. Where the blank
 * first message is dropped, the answer after it goes as well, and then result c1 has no call left
 * and only "b" remains. Messages of the same role that become neighbours are not merged.
 */
const faults: Record<string, [ProviderMessage[], ProviderMessage[]]> = {
  'blank text, thinking that is unsigned or stands last, and what they leave empty': [
    [
      user(said('a')),
      agent(said(' \n')),
      user(said('b')),
      agent({ type: 'thinking', thinking: 'hm', signature: '' }, said('c')),
      agent({ type: 'thinking', thinking: 'hm', signature: 'sealed' }),
      agent(),
    ],
    [user(said('a')), user(said('b')), agent(said('c'))],
  ],
  'a tool call that was never answered, before the next message': [
    [user(said('a')), agent(call('c1'), call('c2')), user(result('c1')), user(said('b'))],
    [user(said('a')), agent(call('c1'), call('c2')), user(unfinished('c2'), result('c1')), user(said('b'))],
  ],
  'a tool call that the model itself spoke after, or that stands last': [
    [user(said('a')), agent(call('c1')), agent(call('c2'))],
    [user(said('a')), agent(call('c1')), user(unfinished('c1')), agent(call('c2')), user(unfinished('c2'))],
  ],
  'a search that was given up, once the person has spoken': [
    [user(said('a')), agent(said('b'), search('s1')), user(said('c'))],
    [user(said('a')), agent(said('b')), user(said('c'))],
  ],
  'no search that the provider will still run': [
    [user(said('a')), agent(search('s1'), call('c1')), user(result('c1'))],
    [user(said('a')), agent(search('s1'), call('c1')), user(result('c1'))],
  ],
  'a file in a failed result': [
    [
      user(said('a')),
      agent(call('c1')),
      user({ ...result('c1'), is_error: true, content: [said('b'), { type: 'ostrel_artifact' }] }),
    ],
    [user(said('a')), agent(call('c1')), user({ ...result('c1'), is_error: true, content: [said('b')] })],
  ],
  'what an answer holds and a request does not know': [
    [
      user(said('a')),
      agent(
        { type: 'mystery', id: 'm1' },
        {
          ...said('b'),
          mood: 'calm',
          citations: [{ type: 'page_location', cited_text: 'x', file_id: null }],
        },
        search('s1'),
        { type: 'mystery_tool_result', tool_use_id: 's1' },
      ),
      user(said('c')),
    ],
    [
      user(said('a')),
      agent({ ...said('b'), citations: [{ type: 'page_location', cited_text: 'x' }] }),
      user(said('c')),
    ],
  ],
  'what the provider has summarized': [
    [
      user(said('a')),
      agent(summary('Long ago.'), call('c1')),
      user(result('c1')),
      agent(said('Before.'), summary('So far.'), summary(null), call('c2')),
      user(result('c2')),
    ],
    [agent(summary('So far.'), summary(null), call('c2')), user(result('c2'))],
  ],
  'an answer to a first message that held nothing, and what answers it in turn': [
    [user(said('')), agent(call('c1')), user(result('c1'), said('b'))],
    [user(said('b'))],
  ],
}
test.each(Object.entries(faults))('repairs %s', (_, [history, accepted]) => {
  expect(repairHistory(history)).toEqual(accepted)
})

test('new input first answers the calls that an earlier turn left open, and drops a paused message', () => {
  // Both open calls get an error result, in the order of the calls and ahead of the input.
  const input = [said('Go on.')]
  const open = [user(said('a')), agent(call('c1'), call('c2'))]
  const paused: ProviderMessage = { ...agent(search('s1')), stopReason: 'pause_turn' }
  const content = [unfinished('c1'), unfinished('c2'), ...input]
  expect(reconcileProviderInput(open, input)).toEqual({ dropLast: false, content })
  // The paused message is last, so the open calls are looked for in the one before it; its own
  // search s1 gets no result.
  expect(reconcileProviderInput([...open, paused], input)).toEqual({ dropLast: true, content })
  // Without a history nothing is owed, and the input passes alone.
  expect(reconcileProviderInput([], input)).toEqual({ dropLast: false, content: input })
})
