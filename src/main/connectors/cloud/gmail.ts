/*
 * Searches, reads and sends mail through the Gmail API. A search yields ids, and messages.read
 * turns one such id into headers, attachment names and a body cut to length. Sending goes the
 * other way: encodeMessage builds a complete mail as text, which is posted in base64url. It writes
 * the recipients into header lines as they stand, and so depends on the check of messages.send.
 */
import * as z from 'zod'
import { CONNECTOR_ORIGINS } from '../../../shared/brand.ts'
import { ConnectorError } from '../connector-error.ts'
import { assertPlainAddresses, RECIPIENTS } from '../inputs/email-address.ts'
import { integer, NO_INPUT, PLAIN_ID, text } from '../inputs/fields.ts'
import { read, write } from '../operation-table.ts'
import { fieldsOf, filledOrNull, hasId, listOf, numberOrNull, stringsOf } from './answer-fields.ts'
import {
  CloudConnector,
  type CloudConnectorOptions,
  type CloudOperation,
  type CloudService,
} from './cloud-connector.ts'
import { fileNamesOf, textOfMessage } from './mime-text.ts'
import { jsonRequest, withQuery } from './requests.ts'

/**
 * "me" is Gmail's name for the mailbox that the token belongs to, so no address is needed in the
 * paths.
 */
const MAILBOX = '/gmail/v1/users/me'
const MAX_BODY_CHARS = 100_000

/**
 * cc and bcc default to empty lists, so check and encodeMessage can spread and filter them without
 * a test for undefined.
 */
const OUTGOING_MAIL = z.strictObject({
  to: RECIPIENTS.min(1),
  cc: RECIPIENTS.default([]),
  bcc: RECIPIENTS.default([]),
  subject: text(1, 500),
  body: text(0, MAX_BODY_CHARS),
})

const OPERATIONS: CloudOperation[] = [
  read('accounts.list', {
    title: 'List mail accounts',
    description: 'Reads the connected Gmail address and mailbox totals.',
    input: NO_INPUT,
    run: async api => [accountResult(await api.request(`${MAILBOX}/profile`))],
  }),
  read('messages.list', {
    title: 'List mail',
    description:
      "Searches Gmail, and gives only ids. Reading each mail takes one of the turn's few calls: search narrowly.",
    input: z.strictObject({
      query: text(0, 500).optional(),
      labelIds: z.array(text(1, 100)).max(20).optional(),
      maxResults: integer(1, 100).default(25),
      pageToken: text(1, 1000).optional(),
    }),
    // A missing query becomes an empty text so that inPersonsTime can work on it. If the result is
    // still empty, q is undefined and not an empty search.
    async run(api, { query = '', labelIds, maxResults, pageToken }) {
      const path = withQuery(`${MAILBOX}/messages`, {
        maxResults,
        q: inPersonsTime(query) || undefined,
        pageToken,
        labelIds,
      })
      // Entries without an id are dropped, since messages.read could not fetch them. A page can
      // therefore be shorter than maxResults; nextPageToken, not the length, tells whether more
      // follows.
      const page = fieldsOf(await api.request(path))
      return {
        messages: listOf(page.messages).map(idsOf).filter(hasId),
        nextPageToken: filledOrNull(page.nextPageToken),
        resultSizeEstimate: numberOrNull(page.resultSizeEstimate),
      }
    },
  }),
  read('messages.read', {
    title: 'Read one message',
    description: 'Reads one Gmail message with bounded plain-text content.',
    input: z.strictObject({ id: PLAIN_ID, maxChars: integer(1, MAX_BODY_CHARS).default(50_000) }),
    // format=full makes Gmail send the parsed payload, from which messageResult takes headers,
    // text and file names.
    run: async (api, { id, maxChars }) =>
      messageResult(await api.request(`${MAILBOX}/messages/${id}?format=full`), maxChars),
  }),
  write('messages.send', {
    title: 'Send mail',
    description: 'Sends one message.',
    input: OUTGOING_MAIL,
    // All three lists are checked together because each becomes a header line of the outgoing
    // mail.
    check({ to, cc, bcc, subject }) {
      assertPlainAddresses([...to, ...cc, ...bcc])
      assertHeader(subject)
    },
    async run(api, mail) {
      const { to, cc, bcc, subject } = mail
      const sent = await api.request(
        `${MAILBOX}/messages/send`,
        jsonRequest('POST', { raw: encodeMessage(mail) }),
      )
      // The hidden recipients are reported as a number, so their addresses do not reappear in the
      // result.
      return { ...idsOf(sent), sent: true, to, cc, bccCount: bcc.length, subject }
    },
  }),
]

const GMAIL: CloudService = {
  id: 'gmail',
  api: { apiBase: CONNECTOR_ORIGINS.gmail, errorPrefix: 'GMAIL' },
  scopes: ['gmail.readonly', 'gmail.send'],
  genericAccountLabel: 'Google account',
  operations: OPERATIONS,
}

export class GmailConnectorAdapter extends CloudConnector {
  constructor(options: CloudConnectorOptions) {
    super(GMAIL, options)
  }
}

/** To Gmail's API a day begins at midnight in California. Seconds say when it begins for the person. */
const inPersonsTime = (query: string): string =>
  query.replace(
    /\b(after|before):(\d{4})[/-](\d\d?)[/-](\d\d?)\b/gi,
    (_, bound, year, month, day) => `${bound}:${new Date(year, month - 1, day).getTime() / 1000}`,
  )

/**
 * A subject has to fit one header line: "Hello\nworld" is refused with INVALID_HEADER.
 */
function assertHeader(subject: string): void {
  if (/[\r\n]/.test(subject))
    throw new ConnectorError('INVALID_HEADER', 'subject cannot contain a line break.')
}

/**
 * Joins headers, an empty line and the body with CRLF, as mail requires. The empty line is what
 * ends the headers, so a new header must go before it. The subject is wrapped as an encoded word,
 * which keeps non-ASCII letters intact: "Hi" becomes "=?UTF-8?B?SGk=?=". In the body, "é" becomes
 * "=C3=A9".
 */
function encodeMessage({ to, cc, bcc, subject, body }: z.output<typeof OUTGOING_MAIL>): string {
  // Lists without entries are left out, as a header such as "Cc:" with nothing after it would be
  // malformed.
  const recipients = Object.entries({ To: to, Cc: cc, Bcc: bcc }).filter(([, list]) => list.length > 0)
  const lines = [
    ...recipients.map(([header, list]) => `${header}: ${list.join(', ')}`),
    `Subject: =?UTF-8?B?${Buffer.from(subject).toString('base64')}?=`,
    'MIME-Version: 1.0',
    'Content-Type: text/plain; charset=UTF-8',
    'Content-Transfer-Encoding: quoted-printable',
    '',
    quotedPrintable(body),
  ]
  return Buffer.from(lines.join('\r\n')).toString('base64url')
}

/** Gmail breaks the lines of a text that comes unencoded. */
const quotedPrintable = (text: string): string =>
  encodeURIComponent(text.toWellFormed())
    .replace(/%0D%0A|%0[AD]/g, '\r\n')
    .replaceAll('%', '=')
    // A line may have 76 characters, with the mark that it goes on, and no cut may be within an encoded byte.
    .replace(/.{73,75}(?<!=.?)(?=.)/g, '$&=\r\n')

function accountResult(answer: unknown) {
  const profile = fieldsOf(answer)
  return {
    address: filledOrNull(profile.emailAddress),
    messagesTotal: numberOrNull(profile.messagesTotal),
    threadsTotal: numberOrNull(profile.threadsTotal),
  }
}

/**
 * Shared by search, reading and sending, so all three give ids in the same shape.
 */
function idsOf(answer: unknown) {
  const { id, threadId } = fieldsOf(answer)
  return { id: filledOrNull(id), threadId: filledOrNull(threadId) }
}

function messageResult(answer: unknown, maxChars: number) {
  const { labelIds, snippet, payload } = fieldsOf(answer)
  const headers = listOf(fieldsOf(payload).headers).map(fieldsOf)
  // Names are compared in lower case, so wanted must be given in lower case too. If a header
  // occurs more than once, the last one with a value counts; a later empty one is passed over.
  const header = (wanted: string) =>
    filledOrNull(
      headers.findLast(
        ({ name, value }) => filledOrNull(name)?.toLowerCase() === wanted && filledOrNull(value),
      )?.value,
    )
  // The whole text is extracted first and cut afterwards, which is how truncated can be exact.
  // With maxChars 50000, a body of 50000 characters is complete, and one of 50001 loses its last
  // character and is marked. Characters are UTF-16 units here.
  const body = textOfMessage(payload)
  return {
    ...idsOf(answer),
    labelIds: stringsOf(labelIds),
    from: header('from'),
    // Shops and web forms write from an address that nobody reads.
    replyTo: header('reply-to'),
    to: header('to'),
    cc: header('cc'),
    subject: header('subject'),
    date: header('date'),
    attachments: fileNamesOf(payload),
    snippet: filledOrNull(snippet),
    body: body.slice(0, maxChars),
    truncated: body.length > maxChars,
  }
}
