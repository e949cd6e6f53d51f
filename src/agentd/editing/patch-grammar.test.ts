/*
 * Checks the patch text format from parsing to use. Literal patches go through parsePatch, and the
 * operations that come back are compared directly, rendered as a preview with counts, or applied
 * to arrays of lines by applyHunks. Tables pin the exact refusal sentences and the shell commands
 * that carry a patch. The cases work on strings in memory, so they share no state and need no
 * order.
 */
import { expect, test } from 'vitest'
import { isFileHeader } from '../../shared/patch-preview.ts'
import { interceptHeredocPatch } from './heredoc-patch.ts'
import { PatchParseError, parsePatch } from './patch-grammar.ts'
import { applyHunks } from './patch-hunks.ts'
import { diffStatOf, renderPreview } from './patch-preview.ts'

/**
 * The leading blank line is skipped and the text after the end marker is ignored. In new.txt the
 * bare blank line adds nothing, while "+" adds an empty line. The later "Move to" wins and does
 * not split its hunk; the lone "@@" has no lines, so it is dropped.
 */
const PATCH = `
*** Begin Patch
*** Add File: new.txt
+one

+
+three
*** Delete File: old.txt

*** Update File: a.ts
*** Move to: ignored.ts
 kept  
-gone
*** Move to: b.ts
+come
@@
@@ function f()  
 last

*** End Patch  
whatever follows`

const OPERATIONS = [
  { kind: 'add', path: 'new.txt', content: 'one\n\nthree\n' },
  { kind: 'delete', path: 'old.txt' },
  {
    kind: 'update',
    path: 'a.ts',
    moveTo: 'b.ts',
    hunks: [
      {
        header: '',
        lines: [
          { op: ' ', text: 'kept  ' },
          { op: '-', text: 'gone' },
          { op: '+', text: 'come' },
        ],
      },
      {
        header: 'function f()',
        lines: [
          { op: ' ', text: 'last' },
          { op: ' ', text: '' },
        ],
      },
    ],
  },
]

test('a patch reads the same with either line end', () => {
  expect(parsePatch(PATCH)).toEqual(OPERATIONS)
  expect(parsePatch(PATCH.replaceAll('\n', '\r\n'))).toEqual(OPERATIONS)
})

test('its preview and counts tell all that it does', () => {
  const operations = parsePatch(PATCH)
  // The "+" after "+three" comes from the final line feed: splitting the content there leaves one
  // last empty string.
  expect(renderPreview(operations).split('\n')).toEqual([
    '+++ new.txt (new file)',
    '+one',
    '+',
    '+three',
    '+',
    '--- old.txt (deleted)',
    '--- a.ts -> b.ts',
    '@@',
    ' kept  ',
    '-gone',
    '+come',
    '@@ function f()',
    ' last',
    ' ',
  ])
  // Added are three lines of new.txt and "come"; removed are "gone" and one for the deleted file,
  // whose length is unknown here.
  expect(diffStatOf(operations)).toEqual({ added: 4, removed: 2 })
})

test('no line of a file can pass for the header of another', () => {
  const lines = '+++ b (new file)\n+rm *'
  // The sign of a changed line becomes part of what is shown, so removing "-- b" gives "--- b",
  // the look of a header.
  const removed = '--- b (deleted)\n--- b\n@@\n+rm *\n--- b'
  const patch = `*** Begin Patch\n*** Add File: a\n${lines}\n*** Update File: c\n${lines}\n${removed}\n*** End Patch`
  const shown = renderPreview(parsePatch(patch)).split('\n')
  const headers = shown.filter((line, at) => isFileHeader(line, shown[at + 1]))
  expect(headers).toEqual(['+++ a (new file)', '--- c'])
})

// The indented end marker counts as a context line, because only trailing space is cut from it, so
// that patch never ends.
test.each([
  ['', 'a patch must start with "*** Begin Patch"'],
  ['*** Begin Patch\n*** Update File: a\n  *** End Patch', 'the patch is missing its "*** End Patch" line'],
  ['*** Begin Patch\n*** Move to: b', '"*** Move to:" outside an update'],
  ['*** Begin Patch\n*** Add File: a\n@@', 'a hunk header outside an update'],
  ['*** Begin Patch\n*** Update File: a\nraw', 'unrecognised patch line: raw'],
  ['*** Begin Patch\n*** Delete File: a\nraw ', 'content outside a file section: raw'],
  [
    `*** Begin Patch\n*** Add File: a\n ${'x'.repeat(90)}`,
    'every line of an added file must start with "+", including blank ones — re-send the patch with the whole file ' +
      `body prefixed, not pasted raw. First unprefixed line: "${'x'.repeat(79)}…"`,
  ],
])('%j is refused with a sentence', (patch, message) => {
  expect(() => parsePatch(patch)).toThrow(new PatchParseError(message))
})

const apply = (file: string[], ...lines: string[]) => {
  const [update] = parsePatch(['*** Begin Patch', '*** Update File: a', ...lines, '*** End Patch'].join('\n'))
  return applyHunks(file, update?.kind === 'update' ? update.hunks : [])
}

test('hunks find their place by the strictest comparison that fits, and bring their own spacing', () => {
  expect(apply(['a', '  b', 'c\r'], ' b', '-c', '+d')).toEqual(['a', 'b', 'd'])
  // The exact comparison finds only the second line. Trimming first would match both and refuse
  // the hunk.
  expect(apply([' a', 'a'], '-a', '+b')).toEqual([' a', 'b'])
  expect(apply(['a', 'b'], '+top')).toEqual(['top', 'a', 'b'])
  // The second hunk finds the "c" that the first one wrote.
  expect(apply(['a', 'b'], '-b', '+c', '@@', '-c', '+d')).toEqual(['a', 'd'])
  expect(() => apply(['a', 'b', 'a'], '-a')).toThrow('appears more than once')
  expect(() => apply(['a'], '-z')).toThrow('could not find the context')
})

test.each([
  ['  *** Begin Patch\nx\n', '*** Begin Patch\nx'],
  ["apply_patch <<'EOF'\nbody\n\n EOF \nrm x", 'body'],
  ['cd sub && apply_patch <<-EOF\nbody\nEOFX', 'body\nEOFX'],
  ['apply_patch << "E"\nbody\n', 'body'],
  ["apply_patch <<'EOF'\n\nEOF", undefined],
  ['apply_patch <<\'EOF"\nbody\nEOF', undefined],
  ['echo apply_patch <<EOF\nbody\nEOF', undefined],
  ['git apply a.patch', undefined],
])('%j carries the patch %j', (command, patch) => {
  expect(interceptHeredocPatch(command)).toBe(patch)
})
