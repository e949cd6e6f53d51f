/*
 * Checks how `ConnectorNames` labels ids after reading a connector's result. Each row holds that
 * result, a call's input and the input as it should be shown.
 */
import { expect, test } from 'vitest'
import { ConnectorNames } from './connector-names.ts'
import type { ToolArguments } from './tool-arguments.ts'

// In the second row "Plan (F2)" takes 9 characters, so 71 of the 100 marks fit into 80; the id
// that follows is not counted.
test.each<[string, object, ToolArguments, ToolArguments]>([
  [
    'a name beside an id that was read',
    { channels: [{ id: 'C1', name: 'general' }] },
    { channel: 'C1', text: 'C1', threadTs: 'C1' },
    { channel: 'general (C1)', text: 'C1', threadTs: 'C1' },
  ],
  [
    'a title, in one line of 80 characters',
    { id: 'F1', name: null, title: `Plan\u0000\n (F2)${'!'.repeat(100)}` },
    { fileId: 'F1' },
    { fileId: `Plan (F2)${'!'.repeat(71)} (F1)` },
  ],
  [
    'a name that equals its id only once',
    { id: 'ann@a.example', title: 'ann@a.example' },
    { calendarId: 'ann@a.example' },
    { calendarId: 'ann@a.example' },
  ],
  [
    'the title of an issue beside its identifier',
    { id: 'i1', identifier: 'ENG-7', title: 'Fix the door' },
    { issueId: 'ENG-7' },
    { issueId: 'Fix the door (ENG-7)' },
  ],
  ['an id that nobody has named as it is', { id: 'C1', name: ' ' }, { channel: 'C1' }, { channel: 'C1' }],
])('a card shows %s', (_, read, input, shown) => {
  const names = new ConnectorNames()
  names.remember('app', read)
  // The same id gets another name under another connector, so a lookup by id alone would show
  // "Theirs" and fail.
  names.remember('other app', { id: Object.values(input)[0], name: 'Theirs' })
  expect(names.addTo('app', input)).toEqual(shown)
})
