import { expect, test } from 'vitest'
import type { ProviderBlock } from '../../../src/agentd/contracts.ts'
import { call, say, search, searchResult, think } from './model-script.ts'
import { refusalOf } from './provider-rules.ts'

const user = (...content: ProviderBlock[]) => ({ role: 'user', content })
const agent = (...content: ProviderBlock[]) => ({ role: 'assistant', content })
const result = ({ id }: ProviderBlock, more = {}): ProviderBlock => ({
  type: 'tool_result',
  tool_use_id: id,
  content: 'ok',
  ...more,
})
const refusal = (messages: ReturnType<typeof user>[]) => refusalOf({ model: '', system: [], messages })
const hello = user(say('Hello.'))
const [one, two] = [call('read_file'), call('read_file')]
const found = searchResult('s1', 'https://example.com/')

test.each([
  [[hello, agent(think('hm'), one, two), user(result(one), result(two), say('And?'))]],
  [[hello, agent(search('s1', 'x'))]],
  [[hello, agent(search('s1', 'x'), one), user(result(one)), agent(found, say('Found.')), hello]],
])('takes a history that the provider takes', messages => {
  expect(refusal(messages)).toBeUndefined()
})

test.each([
  ['the first message', [agent(say('Hi.')), hello]],
  ['the last message', [hello, agent(say('Hi.'))]],
  ['must not be empty', [hello, agent(), hello]],
  ['must not be blank', [user(say(' '))]],
  ['must be signed', [hello, agent({ ...think('hm'), signature: '' }), hello]],
  ['results for', [hello, agent(one), hello]],
  ['results for', [hello, agent(one), user(result(one), result(one))]],
  ['results for', [hello, user(result(one))]],
  ['must come first', [hello, agent(one), user(say('Here:'), result(one))]],
  ['must be unique', [hello, agent(one), user(result(one)), agent(one), user(result(one))]],
  ['holds only text', [hello, agent(one), user(result(one, { is_error: true, content: [found] }))]],
  ['searches without a result', [hello, agent(search('s1', 'x')), hello]],
  ['without its search', [hello, agent(found), hello]],
  ['extra inputs', [{ ...hello, stopReason: null }]],
])('refuses a history that the provider refuses: %s', (reason, messages) => {
  expect(refusal(messages)).toContain(reason)
})
