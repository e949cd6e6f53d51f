/*
 * Pins down where splitIntoBlocks cuts a Markdown text and where it must leave the text whole.
 * Each row holds a name for the report, an input and the blocks expected, in order.
 */
import { expect, test } from 'vitest'
import { splitIntoBlocks } from './split-blocks.ts'

test.each([
  ['blank text', ' \n\n', []],
  ['paragraphs', 'a\n\n\nb', ['a', 'b']],
  ['a fence under a line', 'a\n````\nb\n\n```\n````\n\nc', ['a', '````\nb\n\n```\n````', 'c']],
  ['a loose list', '- a\n\n- b\n\n  more\n\nc', ['- a\n\n- b\n\n  more', 'c']],
  ['a fence in a list item', '1. a\n   ```\n   x\n   ```\n2. b', ['1. a\n   ```\n   x\n   ```\n2. b']],
  [
    'a fence in a nested item',
    '- a\n  - b\n    ```\n    x\n\n\n    ```\n\nc',
    ['- a\n  - b\n    ```\n    x\n\n\n    ```', 'c'],
  ],
  ['a fence after a list', '- a\n```\nx\n```', ['- a', '```\nx\n```']],
  ['an element', 'a\n<div>\n\nb\n\n</div>\nc\n\n<br>\n\nd', ['a', '<div>\n\nb\n\n</div>\nc', '<br>', 'd']],
  ['a formula', '$$\na\n\nb\n$$\n\nc', ['$$\na\n\nb\n$$', 'c']],
  ['a footnote', 'a[^1]\n\nb', ['a[^1]\n\nb']],
  ['a link definition', '[a][x]\n\nb\n\n[x]: https://x.example', ['[a][x]\n\nb\n\n[x]: https://x.example']],
  [
    'code that looks like a definition',
    'a\n\n```\n[key: string]: 1\n```',
    ['a', '```\n[key: string]: 1\n```'],
  ],
])('%s', (_, text, blocks) => {
  // Both content and order count: the blank lines between blocks must be gone and those within a
  // block kept, so "a\n\n\nb" gives "a" and "b", while a loose list stays one string.
  expect(splitIntoBlocks(text)).toEqual(blocks)
})
