/*
 * Pins what the end of a growing text becomes before it is parsed, with each row pairing a text as
 * it may stand mid-stream with the exact string expected back.
 */
import { expect, test } from 'vitest'
import { repairPartialTokens } from './repair.ts'

// Marks inside code stay untouched, and "``a < b`" gains only the one backtick it still lacks. The
// zero-width space after "Title\n-" keeps that dash from turning the line above into a heading.
test.each([
  ['a **bold', 'a **bold**'],
  ['a ***both', 'a ***both***'],
  ['a *lean', 'a *lean*'],
  ['a __bold', 'a __bold__'],
  ['a _lean\n\n', 'a _lean_\n\n'],
  ['a ~~gone', 'a ~~gone~~'],
  ['a `code', 'a `code`'],
  ['**a `co', '**a `co`**'],
  ['`a * b` and `c * d', '`a * b` and `c * d`'],
  ['```\na * b[', '```\na * b['],
  ['- ```\n  a * b', '- ```\n  a * b'],
  ['- ```\n  a * b\n  ```\n- and', '- ```\n  a * b\n  ```\n- and'],
  ['- ```\n  cat <<EOF\n  ```\n- and **b', '- ```\n  cat <<EOF\n  ```\n- and **b**'],
  ['- `i<n`, `^[a-z` and\n- **b', '- `i<n`, `^[a-z` and\n- **b**'],
  ['``a < b`', '``a < b``'],
  ['\ufffc `a[` [b', '\ufffc `a[` '],
  ['$$x', '$$x$$'],
  ['$$\nx', '$$\nx\n$$'],
  ['a < b', 'a \\< b'],
  ['<b>a</b> <spa', '<b>a</b>'],
  ['| a | b |\n|--', ''],
  ['| a | b |\n|--|-', '| a | b |\n|--|-'],
  ['| a |\n|---|\n| 1', '| a |\n|---|\n| 1'],
  ['Title\n-', 'Title\n-\u200b'],
  ['one ', 'one'],
  ['two  ', 'two  '],
  ['[a](b) **see [the docs](https://exa', '[a](b) **see [the docs](#incomplete-link)'],
  ['[a (b)](htt', '[a (b)](#incomplete-link)'],
  ['look ![a cat](https://exa', 'look '],
  ['[a](b) see [the do', '[a](b) see '],
])('%j is shown as %j', (text, repaired) => {
  expect(repairPartialTokens(text)).toBe(repaired)
})
