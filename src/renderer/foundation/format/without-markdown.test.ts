/*
 * Checks that withoutMarkdown drops the marks and keeps the words, also in excerpts cut off inside
 * a marked span.
 */
import { expect, test } from 'vitest'
import { withoutMarkdown } from './without-markdown.ts'

test.each([
  [
    '# Slides\n\nThe **rhubarb** costs `12`, see [the list](https://example.com/a) and *this*.',
    'Slides The rhubarb costs 12, see the list and this.',
  ],
  ['…bold** end, then ***both*** and a **cut…', '…bold end, then both and a cut…'],
  ['- one\n  * ~~two~~\n3. three\n> four\n```js\nconst a = 1\n```', 'one two three four const a = 1'],
  ['| a | b |\n|---|---|\n| 1 | 2 |', 'a | b | 1 | 2 |'],
  // Marks only to Markdown's eye.
  ['snake_case_name, 2 * 3 * 4, C# and #5 - fine', 'snake_case_name, 2 * 3 * 4, C# and #5 - fine'],
])('%j reads %j', (text, words) => {
  // Removed marks and rules leave line breaks behind, so white space is folded before comparing.
  expect(withoutMarkdown(text).replace(/\s+/g, ' ')).toBe(words)
})
