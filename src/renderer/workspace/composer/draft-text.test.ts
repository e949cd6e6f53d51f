/*
 * Checks what stays in the message field after a text is accepted, and how a transcript is added
 * to it.
 */
import { expect, test } from 'vitest'
import { withoutSubmitted, withTranscript } from './draft-text.ts'

// Words on either side of the accepted text survive.
test.each([
  ['  Bake rye \n', 'Bake rye', ''],
  ['Bake rye and then ', 'Bake rye', 'and then '],
  ['First: Bake rye', 'Bake rye', 'First: '],
  ['Something else', 'Bake rye', 'Something else'],
  ['About this file', '', 'About this file'],
])('of the field %j, accepting %j leaves %j', (text, submitted, rest) => {
  expect(withoutSubmitted(text, submitted)).toBe(rest)
})

// A line break counts as a space.
test('a transcript is joined by a space only where none stands', () => {
  expect(['', 'Bake', 'Bake\n'].map(text => withTranscript(text, 'rye'))).toEqual([
    'rye',
    'Bake rye',
    'Bake\nrye',
  ])
})
