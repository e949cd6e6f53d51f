/*
 * Pins down what `dynamicToolResult` gives up to bring an answer down to 48,000 characters: first
 * the ends of long texts, then those of links, and the tail of the JSON only where neither is
 * enough. The sizes lie close to these borders, so a new limit or another wording of the notice
 * can move them.
 */
import { expect, test } from 'vitest'
import { dynamicToolResult } from './tool-call.ts'

// `{"body":""}` takes 11 characters, so 47,989 more make exactly 48,000. The second body has no
// blank and is not shortened, so the plain cut takes the end, cursor included.
test.each([
  ['a record of the longest length', { body: 'x'.repeat(47_989) }, /^{.*x"}$/],
  ['a longer record', { body: 'x'.repeat(47_990), nextCursor: 'c' }, /^This answer .* change it\. {.*x…$/],
  ['a long text', 'x'.repeat(48_001), /^x*…$/],
])('%s says that it is cut off only where it is, at the start', (_, value, text) => {
  const [item] = dynamicToolResult(true, value).contentItems
  expect(item).toMatchObject({ text: expect.stringMatching(text) })
  expect(item).toHaveProperty('text.length', 48_000)
})

test('a long list loses only the ends of its longest texts, so that its last entries and its cursor arrive', () => {
  const link = `https://x.example/${'a'.repeat(150)}`
  const [description, location] = ['Join here. '.repeat(120), '会議室'.repeat(100)]
  const event = { title: 'Plan the year', description, location, truncated: false, link }
  const events = Array.from({ length: 120 }, () => event)
  const [item] = dynamicToolResult(true, { events, truncated: false, nextCursor: 'c' }).contentItems
  const text = item?.type === 'inputText' ? item.text : ''
  // A limit of 73 gives 47,905 characters and 74 would give 48,145, since each step adds two
  // characters to each of the 120 events.
  expect(text.length).toSatisfy(length => length > 47_800 && length <= 48_000)
  const shortened = {
    ...event,
    description: expect.stringMatching(/^Join here\. .*…$/),
    location: expect.stringMatching(/^会議室.*…$/),
    truncated: true,
  }
  expect(JSON.parse(text.slice(text.indexOf('{')))).toEqual({
    events: events.map(() => shortened),
    truncated: false,
    nextCursor: 'c',
  })
})

// With the links whole, even titles of 32 characters leave the answer too long. Links are then cut
// at 416, a limit that the titles of 33 do not reach.
test('a list that is too long for its links loses only these, and neither its titles nor its last entries', () => {
  const event = { title: 'Plan the year with the whole team', link: `https://x.example/${'a'.repeat(500)}` }
  const value = { events: Array(100).fill(event), nextCursor: 'c'.repeat(600) }
  const [item] = dynamicToolResult(true, value).contentItems
  const end =
    /"title":"Plan the year with the whole team","link":"https:\/\/x.example\/a{300,}…"}\],"nextCursor":"c{600}"}$/
  expect(item).toHaveProperty('text', expect.stringMatching(end))
})

// Names of 32 characters would still make about 52,000 in all, and would lose their numbers. The
// limit of 100 leaves them whole, and the end is cut instead.
test('where shortening cannot save the end, the names before it can still be told apart', () => {
  const links = Array.from({ length: 1000 }, (_, i) => ({ name: `Download the invoice of the year ${i}`, i }))
  const [item] = dynamicToolResult(true, links).contentItems
  expect(item).toHaveProperty('text', expect.stringContaining('"Download the invoice of the year 500"'))
})
