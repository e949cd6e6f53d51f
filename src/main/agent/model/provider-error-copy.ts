/*
 * Turns the failure of a turn into one plain sentence and one offered action. The checks run from
 * the most specific clue to the vaguest: the daemon's code, then telling phrases in the text, then
 * the HTTP status, then loose words about the network. Each check returns at once, so moving one
 * changes which message wins when an error fits several. Whatever fits none gets a general message
 * with a retry.
 */
import { isAtAccountLimit, isOutOfCredit } from '../../../shared/account-limits.ts'
import { BRAND } from '../../../shared/brand.ts'
import { RpcError } from '../../../shared/daemon/rpc.ts'

/** What the person reads when a turn has failed, and what they are offered beside it. */
export interface ErrorCopy {
  message: string
  action: 'open-settings' | 'retry' | 'none'
}

/**
 * Shared by two checks, because a spend limit can show itself by the daemon's code or only by its
 * text.
 */
const SPEND_LIMIT: ErrorCopy = {
  message: 'It stopped at the spend limit you set. Raise the limit to continue.',
  action: 'none',
}
const NO_KEY: ErrorCopy = {
  message: `${BRAND.name} needs an Anthropic key before it can run a task.`,
  action: 'open-settings',
}

/**
 * Must be in lower case, since they are looked for in lower-cased text. Fragments suffice: 'econn'
 * finds both ECONNRESET and ECONNREFUSED.
 */
const LOST_CONNECTION = ['connection', 'socket', 'econn', 'enotfound', 'network', 'timeout']

/** From a turn's own error text, the provider's HTTP status and the code on the daemon link. The first match wins. */
export function providerErrorCopy(raw: string, status?: number, code?: number): ErrorCopy {
  const text = raw.toLowerCase()
  const says = (...words: string[]) => words.some(word => text.includes(word))
  const retry = (message: string): ErrorCopy => ({ message, action: 'retry' })

  if (code === RpcError.SpendCapExceeded) return SPEND_LIMIT
  if (says('no provider key', 'no_credential')) return NO_KEY
  // Comes before the searches for phrases, so that words in the explanation of a refusal cannot
  // pick another message.
  if (text.startsWith('refusal:')) return retry('Claude declined this one. Try rewording what you asked for.')
  if (says('spend cap', 'budget, which leaves too little')) return SPEND_LIMIT
  if (says('re-armed', 'disabled until')) {
    return { message: `${BRAND.name} is stopped. Turn it back on to run tasks again.`, action: 'none' }
  }
  // The two account checks get the text as it came, not the lower-cased copy.
  if (isOutOfCredit(raw)) {
    return retry(
      'Your Anthropic account has no credit left. Add some at console.anthropic.com, then try again.',
    )
  }
  if (isAtAccountLimit(raw)) {
    return retry(
      'Your Anthropic account has reached its spend limit. Raise it at console.anthropic.com, then try again.',
    )
  }
  // Must stay above the switch: with status 400 this error would otherwise advise rewording, which
  // does not make a prompt shorter.
  if (says('prompt is too long')) {
    const message =
      'This is more than Claude can read at once. Send less at a time, or go on in a new task with only what it needs.'
    return { message, action: 'none' }
  }
  if (/\.source\.|could not process (image|pdf)/.test(text)) {
    const message =
      'Claude could not read a file of this task, such as a damaged or password-protected one. Attach another copy, or go on without it.'
    return { message, action: 'none' }
  }
  // Reached only when the text said nothing more exact. A status without a case, such as 404,
  // falls through to the checks below.
  switch (status) {
    case 402:
      return {
        message:
          'The usage included with your account has run out. Add your own Anthropic key in Settings to keep going.',
        action: 'open-settings',
      }
    case 401:
    case 403:
      return { message: 'That key was rejected. Open Settings to re-enter it.', action: 'open-settings' }
    case 413:
      return { message: 'That was too large to send. Attach fewer or smaller files.', action: 'none' }
    case 429:
      return retry('Claude is busy right now. Try again in a moment.')
    case 400:
    case 422:
      return retry('Claude could not read that request. Try rewording what you asked for.')
  }
  // Takes in every server error, such as 529 for an overloaded provider.
  if (status && status >= 500) return retry('Claude had a problem. Try again in a moment.')
  // These words are common, so they count only after the status: a 504 that mentions a timeout is
  // still Claude's problem, not the person's connection.
  if (says(...LOST_CONNECTION)) {
    return retry('Lost the connection. Check your connection, then try again.')
  }
  // After the network words, so "socket aborted" reads as a lost connection and not as a stop.
  if (says('interrupted', 'aborted')) return retry('Stopped.')
  return retry('That task could not finish. Try again.')
}
