/*
 * Checks which sentence a person reads for a failed turn, given the raw error text, the HTTP
 * status and the code on the daemon link. A row of the table runs through turnFailure, which picks
 * a kind, and then through providerErrorCopy, which turns that kind into words. Since the first
 * fitting pattern wins, many rows hold text that fits several patterns and so pin the order of the
 * failure table. The rows share no state and can stand in any order.
 */
import { expect, test } from 'vitest'
import { providerErrorCopy, turnFailure } from './turn-failure.ts'

// Columns: error text, HTTP status, daemon code, expected sentence. The code goes first: -32006
// gives the spend limit despite status 500, whereas -32005 has no branch of its own, so the text
// decides. A status is put before the text even if the text already starts with it, so patterns
// see "403 403 Request not allowed". Order settles the overlaps: the 100-page row also contains
// ".source.", but request_too_large is tried before unreadable_file, and a 402 with billing_error
// reaches no_credit before allowance_spent. In the 404 page, "model" comes after a "<", which
// model_gone does not cross, so it ends as unknown.
test.each<[string, number | undefined, number | undefined, string]>([
  [
    'whatever',
    500,
    -32006,
    'It stopped at the spend limit you set. To go on, start a new task with a higher limit.',
  ],
  [
    'the spend cap',
    500,
    undefined,
    'It stopped at the spend limit you set. To go on, start a new task with a higher limit.',
  ],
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
  [
    '400 Your credit balance is too low to access the Anthropic API. Please go to Plans & Billing.',
    400,
    undefined,
    'Your Anthropic account has no credit left. Add some at console.anthropic.com, then try again.',
  ],
  [
    '402 Payment required (request_id: req_1, type: billing_error)',
    402,
    undefined,
    'Your Anthropic account has no credit left. Add some at console.anthropic.com, then try again.',
  ],
  [
    '400 You have reached your specified API usage limits. You will regain access on 2026-01-01 at 00:00 UTC.',
    400,
    undefined,
    'Your Anthropic account has reached one of its limits. Raise it at console.anthropic.com, or try again later.',
  ],
  [
    '429 This request would exceed your organization’s rate limit of 30,000 input tokens per minute.',
    429,
    undefined,
    'Your Anthropic account has reached one of its limits. Raise it at console.anthropic.com, or try again later.',
  ],
  [
    '400 Web search is not enabled for this organization',
    400,
    undefined,
    'Your Anthropic account has web search turned off. Turn it on at console.anthropic.com, or start a new task without "Search the web".',
  ],
  [
    '403 Request not allowed',
    403,
    undefined,
    'Anthropic cannot be reached from this network or country. Try again from another network, or without a VPN.',
  ],
  [
    '403 \n<!doctype html>\n<p>This page is disabled until your usage limits are raised.',
    403,
    undefined,
    'Anthropic cannot be reached from this network or country. Try again from another network, or without a VPN.',
  ],
  [
    '403 Your API key does not have permission to use the specified resource.',
    403,
    undefined,
    'That key was rejected. Open Settings to re-enter it.',
  ],
  [
    '400 This organization has been disabled.',
    400,
    undefined,
    'That key was rejected. Open Settings to re-enter it.',
  ],
  [
    '404 model: claude-opus-5',
    404,
    undefined,
    'Claude no longer offers the model of this task. Choose another in a new task, or get a newer Orvo.',
  ],
  ['404 <html><title>No such model', 404, undefined, 'That task could not finish. Try again.'],
  [
    'Output blocked by content filtering policy',
    undefined,
    undefined,
    'Claude declined this one. Try rewording what you asked for.',
  ],
  [
    '400 prompt is too long: 1000042 tokens > 1000000 maximum',
    400,
    undefined,
    'This is more than Claude can read at once. Send less at a time, or go on in a new task with only what it needs.',
  ],
  [
    '400 messages.0.content.0.pdf.source.base64.data: The PDF specified is password protected.',
    400,
    undefined,
    'Claude could not read a file of this task, such as a damaged or password-protected one. Attach another copy, or go on without it.',
  ],
  [
    'Request exceeds the maximum size',
    413,
    undefined,
    'That was too large to send. Attach fewer or smaller files.',
  ],
  [
    '400 messages.0.content.1.pdf.source.base64.data: A maximum of 100 PDF pages may be provided.',
    400,
    undefined,
    'That was too large to send. Attach fewer or smaller files.',
  ],
  ['Connection error.', undefined, undefined, 'Lost the connection. Check your connection, then try again.'],
  [
    'model stream s went idle',
    undefined,
    undefined,
    'Lost the connection. Check your connection, then try again.',
  ],
  ['the turn was interrupted', undefined, undefined, 'Stopped.'],
  ['Overloaded', 529, undefined, 'Claude had a problem. Try again in a moment.'],
  ['?', undefined, undefined, 'That task could not finish. Try again.'],
])('%s, status %s, code %s', (error, errorStatus, errorCode, message) => {
  // The error goes in twice: turnFailure judges it, and providerErrorCopy needs it only for the
  // kind "explained", whose text is shown unchanged. Only the message is compared, so kinds that
  // share a sentence, such as declined and output_blocked, give the same result here. The expected
  // sentences are written out in full, brand name included, so a change of wording in the failure
  // table has to be made in the rows too.
  expect(providerErrorCopy(turnFailure(error, errorStatus, errorCode), error).message).toBe(message)
})
