/*
 * Checks the format helpers against tables of inputs and the exact text each must give, with many
 * rows at the edge between two units.
 */
import { expect, test } from 'vitest'
import { formatBytes, formatCompactAge, formatElapsed, workspaceLabel } from './index.ts'

test.each([
  [1023, '1023 B'],
  [1024, '1.0 KB'],
  [10_240, '10 KB'],
  [5 * 2 ** 20, '5.0 MB'],
  [2 ** 41, '2048 GB'],
])('%i bytes read %s', (bytes, text) => expect(formatBytes(bytes)).toBe(text))

/**
 * In seconds, which the test multiplies by 1000 for formatCompactAge. The -5 row is a time still
 * to come.
 */
const DAY = 86_400
test.each([
  [-5, 'now'],
  [59, 'now'],
  [60, '1m'],
  [5400, '1h'],
  [7 * DAY - 1, '6d'],
  [29 * DAY, '4w'],
  [400 * DAY, '13mo'],
])('an age of %i seconds reads %s', (seconds, text) => expect(formatCompactAge(0, seconds * 1000)).toBe(text))

test.each([
  ['/home/ada/Projects/site.GIT/', 'site'],
  ['/', 'This folder'],
  [null, 'This folder'],
  ['/home/ada/orvo-e2e-1a2b3c', 'This folder'],
  ['/home/ada/orvo-m12', 'orvo-m12'],
  ['/private/var/folders/x/build-x7k2p9q', 'This folder'],
  ['/home/ada/build-x7k2p9q', 'build-x7k2p9q'],
])('the folder %s is called %s', (path, label) => expect(workspaceLabel(path)).toBe(label))

// Rounding comes before the split into units, so 59_500 reads "1m", not "60s".
test.each([
  [0, '1s'],
  [1500, '2s'],
  [59_500, '1m'],
  [61_000, '1m 1s'],
  [3_599_500, '1h'],
  [3_661_000, '1h 1m'],
])('%i ms read %s', (ms, text) => {
  expect(formatElapsed(ms)).toBe(text)
})
