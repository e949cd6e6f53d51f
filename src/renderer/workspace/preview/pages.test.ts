/*
 * Fixes the wording of the page label and the page that each key leads to, with the edges of both.
 */
import { expect, test } from 'vitest'
import { pageForKey, pageLabel } from './pages.ts'

test.each([
  ['pptx', { drawn: 9, recorded: 9, visible: 2 }, 'Slide 2 of 9'],
  ['docx', { drawn: 0, recorded: 12, visible: 1 }, '12 pages'],
  ['docx', { drawn: 1, recorded: 1, visible: 1 }, undefined],
] as const)('a %s with %j is labelled %s', (format, pages, label) => {
  expect(pageLabel(format, pages)).toBe(label)
})

// With 5 pages, ArrowRight on the last stays at 5. ArrowDown leads to a page only with Command;
// alone it is left to scroll.
test.each([
  ['PageDown', false, 2, 3],
  ['ArrowRight', false, 5, 5],
  ['ArrowLeft', false, 1, 1],
  ['ArrowDown', false, 2, undefined],
  ['ArrowDown', true, 2, 5],
  ['PageUp', true, 4, 1],
  ['a', true, 2, undefined],
])('%s (with Command: %s) leads from page %i of 5 to %s', (key, withCommand, current, target) => {
  expect(pageForKey(key, withCommand, current, 5)).toBe(target)
})
