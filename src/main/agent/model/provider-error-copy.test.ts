/*
 * Pairs a failure's text, HTTP status and daemon code with the sentence that the person reads.
 * Several rows carry more than one clue, so they also fix which clue wins.
 */
import { expect, test } from 'vitest'
import { providerErrorCopy } from './provider-error-copy.ts'

// In the first two rows a 500 alone would blame Claude, but the daemon's code and then the text
// are looked at before the status.
test.each<[string, number | undefined, number | undefined, string]>([
  ['whatever', 500, -32006, 'It stopped at the spend limit you set. Raise the limit to continue.'],
  ['the spend cap', 500, undefined, 'It stopped at the spend limit you set. Raise the limit to continue.'],
  ['refusal:cyber — no', undefined, undefined, 'Claude declined this one. Try rewording what you asked for.'],
  [
    'no provider key is configured; add one in settings to run a turn',
    undefined,
    -32005,
    'Orvo needs an Anthropic key before it can run a task.',
  ],
  [
    'anything',
    402,
    undefined,
    'The usage included with your account has run out. Add your own Anthropic key in Settings to keep going.',
  ],
  ['Connection error.', undefined, undefined, 'Lost the connection. Check your connection, then try again.'],
  ['the turn was interrupted', undefined, undefined, 'Stopped.'],
  ['Overloaded', 529, undefined, 'Claude had a problem. Try again in a moment.'],
  ['?', undefined, undefined, 'That task could not finish. Try again.'],
])('%s, status %s, code %s', (text, status, code, message) => {
  // Compares the wording only, not the action offered beside it.
  expect(providerErrorCopy(text, status, code).message).toBe(message)
})
