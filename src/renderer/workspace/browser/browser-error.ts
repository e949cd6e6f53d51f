/*
 * Turns a browser failure into a sentence for the person, by matching its message against a list
 * of patterns. A message that fits none of them gets a general sentence.
 */
import { errMessage } from '../../../shared/err-message.ts'

/**
 * The first match wins, so order matters: ERR_CONNECTION_TIMED_OUT gets the connection sentence,
 * because ERR_CONNECTION stands above TIMED_OUT, while ERR_TIMED_OUT falls through to the one
 * about time. A new, narrower pattern must go above a broader one.
 */
const SENTENCES: readonly [RegExp, string][] = [
  [
    /ERR_NAME_NOT_RESOLVED|ERR_ADDRESS_(?:UNREACHABLE|INVALID)/,
    'That address does not exist. Check the spelling and try again.',
  ],
  [
    /ERR_INTERNET_DISCONNECTED|ERR_NETWORK_CHANGED|ERR_CONNECTION/,
    'This Mac could not reach that site. Check your connection, then reload.',
  ],
  [/timed out|TIMED_OUT/i, 'The page took too long to answer. Reload it, or try a different address.'],
  [
    /http and https|absolute http|empty or too long/i,
    'That is not a web address. Enter one starting with a site name, like example.com.',
  ],
  [/send the form again/, 'A reload would send your form again. Open the address anew, or go back.'],
  [
    /is a download/,
    'That address is a download, which this browser does not keep. Open it in your usual browser.',
  ],
  [
    /human control|takeover|no back entry|no forward entry/i,
    'That is not available right now. Take over the browser first, then try again.',
  ],
]

/** The browser service words its failures for the agent; this says what a person can do about them. */
export function friendlyBrowserError(error: unknown): string {
  // The patterns test the message text alone, so rewording a message at its source can silently
  // drop it to the general sentence.
  const message = errMessage(error)
  return (
    SENTENCES.find(([pattern]) => pattern.test(message))?.[1] ??
    'That did not work. Reload the page, or open the address in your usual browser.'
  )
}
