/**
 * Holds what the person reads when an update cannot go on. `errorDetail` turns a failure into text
 * and tries the patterns from the top, with a general sentence for what none of them knows. Their
 * order matters: `net::ERR_404` speaks of the connection, because the network pattern stands
 * before the one for 404.
 */
export const INERT_DETAIL = 'Updates arrive in the installed app.'
export const INSTALL_STALLED_DETAIL = 'The restart did not begin. The update is still ready — try again.'
export const RECHECK_FAILED_DETAIL =
  'The last check could not be completed. The downloaded update is still ready.'
export const UNVERIFIABLE_DETAIL = 'This update was published without a checksum, so it was not installed.'

/** The first that matches gives the sentence. */
const ERROR_DETAILS: readonly (readonly [RegExp, string])[] = [
  [
    /ENOTFOUND|EAI_AGAIN|ECONNREFUSED|ECONNRESET|ETIMEDOUT|ENETDOWN|ENETUNREACH|net::/i,
    'The update server could not be reached. Check your connection and try again.',
  ],
  [/404|not found/i, 'This channel has no update published yet.'],
  [/sha512|checksum|integrity/i, 'The download did not match its checksum, so it was discarded.'],
  [/signature|codesign|not signed/i, 'The update was not signed correctly, so it was not installed.'],
  [/Node\.js/, 'This update needs another version of Node.js, so it was not installed.'],
  [/yaml|parse|unexpected token/i, 'The update information could not be read.'],
]

/** What the person is told of a failure; the log has the failure itself. */
export function errorDetail(error: unknown): string {
  // Only name and message are searched, so an error's `code` counts only if the message repeats
  // it. A thrown null becomes "null" and gets the general sentence.
  const text = error instanceof Error ? `${error.name}: ${error.message}` : String(error)
  return (
    ERROR_DETAILS.find(([pattern]) => pattern.test(text))?.[1] ?? 'The update check could not be completed.'
  )
}
