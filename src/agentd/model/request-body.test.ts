/*
 * Pins down the parts of a request that decide whether the provider's cache holds: the order of
 * tools and keys, the place of the cache mark, and system texts free of anything that changes with
 * the turn. Most tests spread one plain input and override only what they are about. The limits on
 * a task budget are checked at the end.
 */
import { expect, test } from 'vitest'
import { CacheDisciplineError } from './cache-discipline.ts'
import {
  buildMessagesBody,
  buildOutputConfig,
  buildWorkerBody,
  type MessagesBodyInput,
} from './request-body.ts'
import { BASE_INSTRUCTIONS, buildDeveloperInstructions } from './system-prompt.ts'

const tool = (name: string, properties: object = {}) => ({
  name,
  description: name,
  input_schema: { type: 'object', properties },
})
const input: MessagesBodyInput = {
  model: 'claude-opus-5',
  maxTokens: 64_000,
  effort: 'high',
  display: 'summarized',
  tools: [],
  systemBase: BASE_INSTRUCTIONS,
  messages: [{ role: 'user', content: [{ type: 'text', text: 'Hello.' }] }],
}

test('equal inputs give the same bytes, in whatever order tools and keys come', () => {
  // The two server tools are passed in reverse order of their names, and the second request below
  // also shuffles their keys.
  const fetch = { type: 'web_fetch_1', name: 'web_fetch', max_uses: 3, citations: { enabled: true } }
  const search = { type: 'web_search_1', name: 'web_search', max_uses: 5 }
  const one = buildMessagesBody({
    ...input,
    tools: [tool('b', { x: { type: 'string', minLength: 1 }, y: {} }), tool('a'), tool('Z')],
    serverTools: [search, fetch],
  })
  // The same tools again, with keys reordered inside the nested schema of "b" too, so sorting only
  // the outer keys would not be enough.
  const other = buildMessagesBody({
    ...input,
    tools: [tool('Z'), tool('b', { y: {}, x: { minLength: 1, type: 'string' } }), tool('a')],
    serverTools: [
      { citations: { enabled: true }, max_uses: 3, name: 'web_fetch', type: 'web_fetch_1' },
      search,
    ],
  })
  expect(JSON.stringify(other)).toBe(JSON.stringify(one))
  // Tools are sorted by code unit, which puts "Z" before "a". Server tools are sorted apart from
  // them and always follow.
  expect(one.tools.map(({ name }) => name)).toEqual(['Z', 'a', 'b', 'web_fetch', 'web_search'])
  // The order of the members is part of the bytes as well, so moving one in buildMessagesBody
  // fails here.
  expect(Object.keys(one).join()).toBe(
    'model,max_tokens,betas,thinking,output_config,context_management,system,tools,messages,stream',
  )
})

test('the last system text carries the cache mark', () => {
  const cache_control = { type: 'ephemeral' }
  const base = { type: 'text', text: BASE_INSTRUCTIONS }
  // An empty developer text counts as none: no second block is sent, and the mark stays on the
  // base text.
  expect(buildMessagesBody({ ...input, systemDeveloper: '' }).system).toEqual([{ ...base, cache_control }])
  expect(buildMessagesBody({ ...input, systemDeveloper: 'Be brief.' }).system).toEqual([
    base,
    { type: 'text', text: 'Be brief.', cache_control },
  ])
})

test.each([
  ['Today is 2026-01-01.', 'a calendar date ("2026-01-01")'],
  ['It is 09:30:00.', 'a wall-clock time ("09:30:00")'],
  ['For 01890A5D-ac96-774b-bcce-b302099a8057', 'a UUID ("01890A5D-ac96-774b-bcce-b302099a8057")'],
  ['At 1767225600000', 'an epoch-millisecond timestamp ("1767225600000")'],
  ['The session_id', 'a session identifier ("session_id")'],
  ['Your Thread ID is', 'a thread identifier ("Thread ID")'],
])('refuses a system text that changes with the turn: %s', (text, found) => {
  // The message quotes the matched text, so each row also proves which pattern found it; the label
  // tells which of the three system texts was refused.
  const refusal = (label: string) =>
    new CacheDisciplineError(
      `${label} contains ${found}; per-turn state belongs in the newest user message, not in system — ` +
        'putting it here invalidates the prompt cache every turn',
    )
  expect(() => buildMessagesBody({ ...input, systemBase: text })).toThrow(refusal('the base system prompt'))
  expect(() => buildWorkerBody({ ...input, system: text })).toThrow(refusal('the worker system prompt'))
  expect(() => buildDeveloperInstructions({ baseInstructions: text })).toThrow(
    refusal('the developer system prompt'),
  )
})

// Only the base instructions are held to the rule here. The blank mission text adds nothing, not
// even a separator, and a base that is blank with nothing beside it gives undefined.
test("the person's own instructions may hold a date", () => {
  expect(
    buildDeveloperInstructions({
      baseInstructions: 'Work carefully. ',
      developerInstructions: 'I was born on 1980-02-03.',
      missionInstructions: ' ',
    }),
  ).toBe('Work carefully. \n\nI was born on 1980-02-03.')
  expect(buildDeveloperInstructions({ baseInstructions: ' ' })).toBeUndefined()
})

test('refuses a tool that is registered twice', () => {
  expect(() => buildMessagesBody({ ...input, tools: [tool('a'), tool('b'), tool('a')] })).toThrow(
    new CacheDisciplineError('tool "a" is registered twice'),
  )
})

// The budget is rounded down, then raised to the minimum: 1500.7 becomes 1500 and then 20,000,
// while 50,000.9 only loses its fraction.
test.each([
  [1500.7, 20_000],
  [50_000.9, 50_000],
])('a task budget of %d is sent as %d', (budget, total) => {
  expect(buildOutputConfig('low', budget)).toEqual({ effort: 'low', task_budget: { total } })
})
