/*
 * Checks how parsePatch sorts patch lines into kinds and numbers them, with each case written as a
 * patch and its expected rows.
 */
import { expect, test } from 'vitest'
import { parsePatch } from './parse-patch.ts'

test.each([
  [
    'a numeric hunk header numbers both sides',
    '--- menu.txt\n@@ -10,3 +10,4 @@\n loaf\n-tart\n+bun\n+roll\n pie\n-cake\n',
    'file, hunk, ctx 10, del 11, add 11, add 12, ctx 13, del 13',
  ],
  [
    'rows stay without numbers until such a header',
    '+++ a (new file)\n+x\n@@ oven\n y',
    'file, add, hunk, ctx',
  ],
  ['a header without a range leaves the count', '@@ -3 +7 @@\n x\n@@ oven\n+y', 'hunk, ctx 7, hunk, add 8'],
  [
    'changed lines that begin like a file header',
    '--- a\n@@\n----\n--- a comment\n+++i\n+++ b (new file) ⟨changed line⟩\n--- b (deleted)\n--- c -> d',
    'file, hunk, del, del, add, add, file, file',
  ],
])('%s', (_, patch, rows) => {
  // A row without a number shrinks to its bare kind, so "hunk" and "ctx 10" show whether numbering
  // had begun.
  const shown = parsePatch(patch).map(({ kind, lineNumber }) => `${kind} ${lineNumber ?? ''}`.trim())
  expect(shown.join(', ')).toBe(rows)
})
