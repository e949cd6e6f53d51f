/*
 * Checks the address, key, limit and partition rules of the browser policy as pairs of input and
 * result. The helper outcome turns a thrown refusal into its code, so accepted and refused inputs
 * can stand in the same table.
 */
import { expect, test } from 'vitest'
import {
  browserPartitionForTask,
  clampReadChars,
  clampSnapshotElements,
  clampWaitMs,
  normalizeBrowserUrl,
  validatePressKey,
} from './policy.ts'

/** The value, or the code of the refusal. */
function outcome<T>(check: (input: T) => unknown, input: T): unknown {
  try {
    return check(input)
  } catch (error) {
    return (error as { code: string }).code
  }
}

/**
 * Exactly 4096 characters, the most that is accepted. The table adds one more x, which is refused
 * before the address is parsed.
 */
const longest = 'https://example.com/'.padEnd(4096, 'x')

test.each([
  ['HTTPS://Example.com', 'https://example.com/'],
  [longest, longest],
  [`${longest}x`, 'INVALID_URL'],
  ['example.com', 'INVALID_URL'],
  ['file:///etc/passwd', 'UNSAFE_SCHEME'],
  [' java\nscript:alert(1)', 'UNSAFE_SCHEME'],
  ['blob:https://example.com/1', 'UNSAFE_SCHEME'],
  ['https://ada@example.com/', 'URL_CREDENTIALS'],
  ['https://:secret@example.com/', 'URL_CREDENTIALS'],
])('address %#', (url, expected) => {
  expect(outcome(normalizeBrowserUrl, url)).toBe(expected)
})

test('only plain keys can be pressed', () => {
  for (const key of ['a', 'Z', '7', 'F1', 'F12', 'PageDown']) expect(validatePressKey(key)).toBe(key)
  // Without the m flag, $ matches only at the very end, so a valid key followed by a line break is
  // refused too.
  for (const key of ['F13', 'F0', 'ab', 'Ctrl', 'enter', 'é', 'a\n']) {
    expect(outcome(validatePressKey, key)).toBe('INVALID_KEY')
  }
})

// 1.9 is rounded down to 1, yet 0.5 is refused: the least is compared before the rounding.
test.each([
  [clampReadChars, [undefined, 0.5, 1.9, 250_000], [50_000, 'INVALID_READ_LIMIT', 1, 100_000]],
  [clampSnapshotElements, [undefined, 0, 1000], [200, 'INVALID_SNAPSHOT_LIMIT', 500]],
  [clampWaitMs, [undefined, 0, -1, Infinity, 45_000], [10_000, 0, 'INVALID_WAIT', 'INVALID_WAIT', 30_000]],
])('%o caps what is too much and refuses what is too little', (clamp, inputs, expected) => {
  expect(inputs.map(input => outcome(clamp, input))).toEqual(expected)
})

test('a task keeps its partition across versions, since its sign-ins lie there', () => {
  expect(browserPartitionForTask('abc')).toBe('persist:orvo-browser-ba7816bf8f01cfea414140de')
  for (const id of ['  ', 'x'.repeat(513)]) expect(outcome(browserPartitionForTask, id)).toBe('INVALID_TASK')
})
