/*
 * Pins how a first message becomes a task title: courtesies and markdown go, known openings turn
 * into headings, and long results are cut. The fallback name is checked separately, as it has a
 * longer limit.
 */
import { expect, test } from 'vitest'
import { ASSISTANT_PROFILES } from '../../../shared/tasks/assistant-profiles.ts'
import { taskTitleFromPrompt } from './task-title.ts'

// The long rows probe the cut. 56 characters stay whole, while 62 without a space are cut at 53.
// With a space at index 32 the cut falls there, and a cut at 53 that would split an emoji drops
// its first half and leaves 52.
test.each([
  ['please research about solar panels. Thanks', 'Research: solar panels'],
  ['Orvo, could you help me to write a one-page memo from my notes', 'Memo: my notes'],
  ['Summarize everything in this folder: ', 'Summarize folder'],
  ['Summarize everything in this folder, and make a deck of it.', 'Summarize folder: make a deck of it'],
  ["Summarize everything in this folder's notes", "Summarize everything in this folder's notes"],
  ['# fix **`app.js`**\n\nnow —', 'Fix app.js now'],
  ['pleased to meet you', 'Pleased to meet you'],
  ['Hi! Could you make a deck?', 'Make a deck'],
  ['Hello world in Rust', 'Hello world in Rust'],
  ['1. Book a table\n2. Invite Ada', 'Book a table Invite Ada'],
  ['rename sales_2026.csv and all *.txt files for C#', 'Rename sales_2026.csv and all *.txt files for C#'],
  ['a'.repeat(56), `A${'a'.repeat(55)}`],
  ['a'.repeat(62), `A${'a'.repeat(52)}…`],
  [`${'a'.repeat(32)} ${'b'.repeat(30)}`, `A${'a'.repeat(31)}…`],
  [`${'a'.repeat(52)}${'🥐'.repeat(5)}`, `A${'a'.repeat(51)}…`],
  ['**?', 'report.pdf'],
])('the prompt %j gives the title %j', (prompt, title) => {
  expect(taskTitleFromPrompt(prompt, 'report.pdf')).toBe(title)
})

// The exact list also pins the number and order of the profiles, so a new starting point needs its
// heading added here.
test('the prompt of every starting point turns into its heading', () => {
  const titles = ASSISTANT_PROFILES.map(({ starterPrompt }) => taskTitleFromPrompt(`${starterPrompt}rye`, ''))
  expect(titles).toEqual(['Research: rye', 'Triage: rye', 'Build: rye'])
})

test('a long file name is cut to what the main process takes', () => {
  expect(taskTitleFromPrompt('', 'n'.repeat(255))).toHaveLength(200)
})
