/*
 * Feeds hand-written provider events through a StreamConsumer and checks the message it folds them
 * into. One long test follows a complete answer and the callbacks along the way, a table covers
 * odd or broken block sequences, and the last test covers failures reported inside the stream.
 * Small builders make the block events, so that each case reads as the sequence that arrives.
 */
import { expect, test } from 'vitest'
import type { ProviderBlock } from '../contracts.ts'
import { type StreamCallbacks, StreamConsumer } from './stream-consumer.ts'

/**
 * Finishes after the last event whether or not a message_stop was among them, so a case can end in
 * the middle of a block. An absent provider error leaves an undefined member, which toEqual
 * ignores.
 */
function consume(events: unknown[], callbacks?: StreamCallbacks) {
  const consumer = new StreamConsumer(callbacks)
  for (const event of events) consumer.accept(event)
  return { ...consumer.finish(), providerError: consumer.providerError }
}
const start = (index: number, content_block: object) => ({
  type: 'content_block_start',
  index,
  content_block,
})
const delta = (index: number, type: string, members: object) => ({
  type: 'content_block_delta',
  index,
  delta: { type, ...members },
})
/**
 * With incomplete set, the consumer deletes the block before it reports the stop.
 */
const stop = (index: number, incomplete = false) => ({ type: 'content_block_stop', index, incomplete })

// Covers joining and counting together. Output tokens go from 1 to 50 because a later total
// replaces the earlier one, while the 100 input tokens stay because the second report leaves them
// out. The list_dir call gets no input pieces, and its empty text becomes an empty object.
test('folds a whole answer, and tells of each piece as it comes', () => {
  const told: string[] = []
  const tell = (what: string) => (piece: string, index: number) => void told.push(`${what} ${index} ${piece}`)
  const citation = { type: 'web_search_result_location', url: 'https://a.example' }
  const usage = { input_tokens: 100, output_tokens: 1, cache_creation: { ephemeral_1h_input_tokens: 7 } }
  const message = consume(
    [
      { type: 'message_start', message: { id: 'm', model: 'opus', stop_reason: null, usage } },
      { type: 'ping' },
      start(0, { type: 'thinking', thinking: '', signature: '' }),
      delta(0, 'thinking_delta', { thinking: 'Hm' }),
      delta(0, 'thinking_delta', { thinking: '.' }),
      delta(0, 'signature_delta', { signature: 'sealed' }),
      stop(0),
      start(1, { type: 'text', text: '' }),
      delta(1, 'text_delta', { text: 'Hel' }),
      delta(1, 'text_delta', { text: '' }),
      delta(1, 'citations_delta', { citation }),
      delta(1, 'text_delta', { text: 'lo' }),
      stop(1),
      start(2, { type: 'server_tool_use', id: 's', name: 'web_search', input: {} }),
      delta(2, 'input_json_delta', { partial_json: '{"query":' }),
      delta(2, 'input_json_delta', { partial_json: '"tea"}' }),
      stop(2),
      start(3, { type: 'tool_use', id: 'c', name: 'list_dir', input: {} }),
      stop(3),
      { type: 'message_delta', delta: { stop_reason: 'tool_use' }, usage: { output_tokens: 50 } },
      { type: 'message_stop' },
    ],
    {
      onThinkingDelta: tell('thinks'),
      onTextDelta: tell('says'),
      onToolInputDelta: tell('asks'),
      // The block handed over here is already joined, unlike the one given when a block starts.
      onBlockStop: (index, block) => void told.push(`ends ${index} ${block?.type}`),
    },
  )
  expect(message).toEqual({
    id: 'm',
    model: 'opus',
    role: 'assistant',
    stopReason: 'tool_use',
    content: [
      { type: 'thinking', thinking: 'Hm.', signature: 'sealed' },
      { type: 'text', text: 'Hello', citations: [citation] },
      { type: 'server_tool_use', id: 's', name: 'web_search', input: { query: 'tea' } },
      { type: 'tool_use', id: 'c', name: 'list_dir', input: {} },
    ],
    usage: {
      inputTokens: 100,
      outputTokens: 50,
      cacheReadInputTokens: 0,
      cacheCreationInputTokens: 0,
      cacheCreation5mInputTokens: 0,
      cacheCreation1hInputTokens: 7,
      webSearchRequests: 0,
      webFetchRequests: 0,
    },
  })
  // The signature, the citation and the empty text piece between the two halves of the answer are
  // absent: the first two have no callback, and empty pieces are not told.
  expect(told).toEqual([
    'thinks 0 Hm',
    'thinks 0 .',
    'ends 0 thinking',
    'says 1 Hel',
    'says 1 lo',
    'ends 1 text',
    'asks 2 {"query":',
    'asks 2 "tea"}',
    'ends 2 server_tool_use',
    'ends 3 tool_use',
  ])
  // The web_search call is left out because the provider runs server tools itself; only blocks of
  // type tool_use are for the client.
  expect(StreamConsumer.toolUses(message)).toEqual([{ id: 'c', name: 'list_dir', input: {} }])
  expect(StreamConsumer.visibleText(message)).toBe('Hello')
})

/**
 * Each entry maps a test title to the events sent and the content expected. Most cases send no
 * stop, since blocks are made whole at the finish anyway. In the compaction case the delta's
 * members overwrite the null content, but the block keeps its own type instead of taking
 * compaction_delta. In the second-start case y comes before x, because setting an existing Map key
 * keeps its place, and the text already gathered is thrown away with the old block.
 */
const contents: Record<string, [unknown[], Partial<ProviderBlock>[]]> = {
  'keeps both halves of a compaction': [
    [
      start(0, { type: 'compaction', content: null }),
      delta(0, 'compaction_delta', { content: 'So far.', encrypted_content: 'sealed' }),
    ],
    [{ type: 'compaction', content: 'So far.', encrypted_content: 'sealed' }],
  ],
  'keeps tool input that is no object, since the provider would not take it back': [
    [start(0, { type: 'tool_use', id: 'c' }), delta(0, 'input_json_delta', { partial_json: '["a"]' })],
    [{ type: 'tool_use', id: 'c', input: { __unparsed_input__: '["a"]' } }],
  ],
  'keeps tool input that was cut off': [
    [start(0, { type: 'tool_use', id: 'c' }), delta(0, 'input_json_delta', { partial_json: '{"path":"a' })],
    [{ type: 'tool_use', id: 'c', input: { __unparsed_input__: '{"path":"a' } }],
  ],
  'leaves out a block that the provider gave up, and takes the one in its place': [
    [
      start(0, { type: 'tool_use', id: 'c', name: 'shell_command' }),
      stop(0, true),
      start(0, { type: 'fallback' }),
      stop(0),
    ],
    [{ type: 'fallback' }],
  ],
  'takes the second start of a block': [
    [
      start(0, { type: 'text' }),
      delta(0, 'text_delta', { text: 'a' }),
      start(1, { type: 'x' }),
      start(0, { type: 'y' }),
    ],
    [{ type: 'y' }, { type: 'x' }],
  ],
  'survives whatever else comes': [
    [null, [], 'x', { type: 'content_block_start' }, { type: 'content_block_delta', index: 0 }, stop(4)],
    [],
  ],
}
test.each(Object.entries(contents))('%s', (_, [events, content]) => {
  expect(consume(events).content).toEqual(content)
})

// The failure is stored instead of thrown, so finishing still works. An error event without
// details gets the default type and message, which keeps it distinguishable from no failure.
test('remembers a failure reported within the stream', () => {
  expect(
    consume([{ type: 'error', error: { type: 'overloaded_error', message: 'Busy.' } }]).providerError,
  ).toEqual({
    type: 'overloaded_error',
    message: 'Busy.',
  })
  expect(consume([{ type: 'error' }]).providerError).toEqual({
    type: 'api_error',
    message: 'the model stream reported an error',
  })
})
