import { BRAND } from '../brand.ts'
import { DISK_FULL, DISK_FULL_ERROR } from '../ipc/storage-failures.ts'
import { ENDING_SENTENCES } from './ending-sentences.ts'
import { RpcError } from './rpc.ts'

/** What the interface offers beside a failed turn. */
export type ErrorAction = 'none' | 'retry' | 'open-settings'

const UNREADABLE_FILE =
  'Claude could not read a file of this task, such as a damaged or password-protected one. Attach another copy, or go on without it.'

const PROVIDER_FAILED = 'Claude had a problem. Try again in a moment.'
const DECLINED = 'Claude declined this one. Try rewording what you asked for.'

/**
 * Why turns fail: what each reason is known by, what the person reads, and what they are offered. The first that fits
 * counts. The patterns see the HTTP status before the text. Want of money goes by the text: the provider answers it with
 * different statuses, also with that of a request that it cannot read.
 */
const FAILURES = {
  disk_full: [DISK_FULL_ERROR, DISK_FULL, 'retry'],
  // Before all that goes by the text: the page with which a network blocks a request can hold any words.
  unreachable: [
    /^403 (.*request not allowed|(403 )?\s*<)|: (DEPTH_ZERO_)?(SELF_SIGNED|UNABLE_TO)_/i,
    'Anthropic cannot be reached from this network or country. Try again from another network, or without a VPN.',
    'retry',
  ],
  declined: [/^refusal:/, DECLINED, 'retry'],
  // A kind of its own: such a turn stays in the history, which one that the model declined has to leave.
  output_blocked: [/output blocked by content filtering/i, DECLINED, 'retry'],
  no_key: [
    /no provider key|no_credential/i,
    `${BRAND.name} needs an Anthropic key before it can run a task.`,
    'open-settings',
  ],
  spend_limit: [
    /spend cap|budget, which leaves too little/i,
    'It stopped at the spend limit you set. To go on, start a new task with a higher limit.',
    'none',
  ],
  switched_off: [
    /re-armed|disabled until/i,
    `${BRAND.name} is stopped. Turn it back on to run tasks again.`,
    'none',
  ],
  no_credit: [
    /credit balance is too low|billing_error/i,
    'Your Anthropic account has no credit left. Add some at console.anthropic.com, then try again.',
    'retry',
  ],
  account_limit: [
    /reached your .*usage limits|would exceed .*rate limit/i,
    'Your Anthropic account has reached one of its limits. Raise it at console.anthropic.com, or try again later.',
    'retry',
  ],
  web_search_off: [
    /web search is not enabled/i,
    'Your Anthropic account has web search turned off. Turn it on at console.anthropic.com, or start a new task without "Search the web".',
    'retry',
  ],
  model_gone: [
    /^404 [^<]*\bmodel\b/i,
    `Claude no longer offers the model of this task. Choose another in a new task, or get a newer ${BRAND.name}.`,
    'none',
  ],
  // What a search found is encrypted for the account that paid for it.
  foreign_search: [/`encrypted_content` in `search_result`/i, PROVIDER_FAILED, 'retry'],
  prompt_too_long: [
    /prompt is too long/i,
    'This is more than Claude can read at once. Send less at a time, or go on in a new task with only what it needs.',
    'none',
  ],
  request_too_large: [
    /^413 |maximum of [\d,]+ pdf pages/i,
    'That was too large to send. Attach fewer or smaller files.',
    'none',
  ],
  unreadable_picture: [/could not process image/i, UNREADABLE_FILE, 'none'],
  unreadable_file: [/\.source\.|could not process pdf/i, UNREADABLE_FILE, 'none'],
  allowance_spent: [
    /^402 /,
    'The usage included with your account has run out. Add your own Anthropic key in Settings to keep going.',
    'open-settings',
  ],
  key_rejected: [
    /^40[13] |organization has been disabled/i,
    'That key was rejected. Open Settings to re-enter it.',
    'open-settings',
  ],
  rate_limit: [/^429 /, 'Claude is busy right now. Try again in a moment.', 'retry'],
  invalid_request: [
    /^4(00|22) /,
    'Claude could not read that request. Try rewording what you asked for.',
    'retry',
  ],
  provider_failed: [/^5\d\d /, PROVIDER_FAILED, 'retry'],
  connection_lost: [
    /connection|socket|econn|enotfound|network|timeout|went idle/i,
    'Lost the connection. Check your connection, then try again.',
    'retry',
  ],
  interrupted: [/interrupted|aborted/i, 'Stopped.', 'retry'],
  unknown: [/^/, 'That task could not finish. Try again.', 'retry'],
} satisfies Record<string, [pattern: RegExp, message: string, action: ErrorAction]>

/** "explained" says that the turn's own text is a sentence for the person. */
export type FailureKind = keyof typeof FAILURES | 'explained'

export interface TurnFailure {
  kind: FailureKind
  /** Where in its request the provider found the fault: the numbers of a message and of a block in it, from 0. */
  at?: { message: number; block: number }
}

/**
 * Called where a failure is first known, with its text, the provider's HTTP status and the code on the daemon link. The
 * kind then travels with it and is kept, so that nothing later depends on how the provider words its errors. Only the
 * turns of old logs are judged afterwards.
 */
export function turnFailure(error: string, status?: number, code?: number): TurnFailure {
  const isOwnSentence = Object.values<string>(ENDING_SENTENCES).includes(error)
  // We refuse a model request with this code when its files cannot be sent, and say which.
  if (isOwnSentence || code === RpcError.InvalidParams) return { kind: 'explained' }
  if (code === RpcError.SpendCapExceeded) return { kind: 'spend_limit' }
  const kinds = Object.keys(FAILURES) as (keyof typeof FAILURES)[]
  const kind =
    kinds.find(known => FAILURES[known][0].test(status ? `${status} ${error}` : error)) ?? 'unknown'
  const [, message, block] = /\bmessages\.(\d+)\.content\.(\d+)/.exec(error) ?? []
  return block ? { kind, at: { message: Number(message), block: Number(block) } } : { kind }
}

/** What the person reads of a turn that ended early. Only our own sentences pass; a provider's are put in other words. */
export function providerErrorCopy(
  { kind }: TurnFailure,
  text: string,
): { message: string; action: ErrorAction } {
  if (kind === 'explained') return { message: text, action: 'retry' }
  const [, message, action] = FAILURES[kind]
  return { message, action }
}
