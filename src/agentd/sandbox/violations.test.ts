/*
 * Feeds parseViolations five lines of output and checks which become violations and how each
 * splits.
 */
import { expect, test } from 'vitest'
import { parseViolations } from './violations.ts'

test('denials are found in both of the forms that macOS writes', () => {
  // Trimming drops the second line's outer spaces, while its target keeps the inner one.
  const lines = [
    'cat: x: Operation not permitted',
    '  deny(1) file-read-data /Users/p/My Files/.env ',
    'Sandbox: git(4711) deny(1) network-outbound 140.82.121.4:443',
    'please deny this request',
    '',
  ]
  expect(parseViolations(lines.join('\n')).map(({ operation, target }) => [operation, target])).toEqual([
    ['file-read-data', '/Users/p/My Files/.env'],
    ['network-outbound', '140.82.121.4:443'],
  ])
})
