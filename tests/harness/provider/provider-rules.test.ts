/*
 * Tests the history rules by running small conversations through refusalOf and looking at the
 * message it gives back. Builders make the messages and blocks, and two tables hold the histories:
 * one whose rows must pass without a message, and one whose rows each name a part of the message
 * expected. As refusalOf reports the first complaint alone, a row of the second table must break
 * no rule that is checked earlier than its own.
 */
import { expect, test } from 'vitest'
import type { ProviderBlock } from '../../../src/agentd/contracts.ts'
import { call, say, search, searchResult, think } from './model-script.ts'
import { refusalOf } from './provider-rules.ts'

const user = (...content: ProviderBlock[]) => ({ role: 'user', content })
const agent = (...content: ProviderBlock[]) => ({ role: 'assistant', content })
/**
 * Takes the call itself, so that the ids match. Members in `more` come last and replace the
 * defaults, content included.
 */
const result = ({ id }: ProviderBlock, more = {}): ProviderBlock => ({
  type: 'tool_result',
  tool_use_id: id,
  content: 'ok',
  ...more,
})
const refusal = (messages: ReturnType<typeof user>[]) =>
  refusalOf({ model: '', system: [], messages })?.message
const hello = user(say('Hello.'))
/**
 * Both calls use the same tool but get different ids from the counter in `call`, which the rule on
 * unique ids needs.
 */
const [one, two] = [call('read_file'), call('read_file')]
const found = searchResult('s1', 'https://example.com/')

const cited = (more: object = {}) => ({
  ...say('So it says.'),
  citations: [
    {
      type: 'page_location',
      cited_text: 'So.',
      document_index: 0,
      document_title: null,
      start_page_number: 1,
      end_page_number: 2,
      ...more,
    },
  ],
})
const document = (data: string, more: object = { citations: { enabled: true } }): ProviderBlock => ({
  type: 'document',
  source: { type: 'text', media_type: 'text/plain', data },
  ...more,
})
const pdf = (text: string): ProviderBlock => {
  const data = Buffer.from(text).toString('base64')
  return { type: 'document', source: { type: 'base64', media_type: 'application/pdf', data } }
}
/**
 * A header of 13 bytes is enough to be measured: six of signature, then width and height as
 * little-endian 16-bit numbers at offsets 6 and 8. `bytes` pads it to reach the size limit:
 * 3,950,000 more make 5,266,684 characters of base64, just over 5,242,880.
 */
const gif = (width: number, height: number, bytes = 0): ProviderBlock => {
  const header = Buffer.from(`GIF89a${'\0'.repeat(7 + bytes)}`)
  header.writeUInt16LE(width, 6)
  header.writeUInt16LE(height, 8)
  const data = header.toString('base64')
  return { type: 'image', source: { type: 'base64', media_type: 'image/gif', data } }
}
const marked = { ...say('Hello.'), cache_control: { type: 'ephemeral' } }

// The third history leaves a search open across a user message that holds tool results alone, and
// its result comes in the next assistant message. The fourth may begin with the assistant because
// its first block is a compaction, and its image is exactly at the limit of 8000.
test.each([
  [[hello, agent(think('hm'), one, two), user(result(one), result(two), say('And?'))]],
  [[hello, agent(search('s1', 'x'))]],
  [[hello, agent(search('s1', 'x'), one), user(result(one)), agent(found, say('Found.')), hello]],
  [[agent({ type: 'compaction', content: 'So far.' }, cited()), user(document('a'), gif(8000, 1))]],
])('takes a history that the provider takes', messages => {
  expect(refusal(messages)).toBeUndefined()
})

test.each([
  ['first message', [agent(say('Hi.')), hello]],
  ['must end with a user message', [hello, agent(say('Hi.'))]],
  ['non-empty content', [hello, agent(), hello]],
  ['non-whitespace', [user(say(' '))]],
  ['cannot be `thinking`', [hello, agent(think('hm')), hello]],
  ['`signature`', [hello, agent({ ...think('hm'), signature: '' }, say('Hi.')), hello]],
  ['without `tool_result`', [hello, agent(one), hello]],
  ['multiple `tool_result`', [hello, agent(one), user(result(one), result(one))]],
  ['unexpected `tool_use_id`', [hello, user(result(one))]],
  ['without `tool_result`', [hello, agent(one), user(say('Here:'), result(one))]],
  ['must be unique', [hello, agent(one), user(result(one)), agent(one), user(result(one))]],
  ['must be type `text`', [hello, agent(one), user(result(one, { is_error: true, content: [gif(1, 1)] }))]],
  ['without a corresponding `web_search_tool_result`', [hello, agent(search('s1', 'x')), hello]],
  ['unexpected `tool_use_id`', [hello, agent(found), hello]],
  ['messages.0.stopReason: Extra inputs', [{ ...hello, stopReason: null }]],
  ['page_location.file_id: Extra inputs', [hello, agent(cited({ file_id: null })), hello]],
  ['does not match any of the expected tags', [user({ type: 'ostrel_artifact' })]],
  ['Citations must be enabled', [user(document('a')), user(document('b', {}))]],
  ['text must be non-empty', [user(document(''))]],
  ['password protected', [user(pdf('%PDF-1.7 trailer << /Encrypt 5 0 R >>'))]],
  ['exceeds 5 MB', [user(gif(1, 1, 3_950_000))]],
  ['max allowed size: 8000', [user(gif(1, 8001))]],
  ['max allowed size: 2000', [user(gif(2001, 1), ...Array(20).fill(gif(1, 1)))]],
  ['Found 5', [user(...Array(5).fill(marked))]],
])('refuses a history that the provider refuses: %s', (reason, messages) => {
  // An accepted history gives undefined, which fails here too.
  expect(refusal(messages)).toContain(reason)
})
