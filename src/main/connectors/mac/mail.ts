/*
 * Offers Mail's accounts and messages as connector operations, each a row that pairs an input
 * schema with a script from `mail-scripts.ts`. The rows only arrange arguments: the runner that
 * `MacConnector` passes in as `jxa` turns each one into text, and the script unpacks them by
 * position. Reads go straight through, while sending also has its addresses checked first.
 */
import * as z from 'zod'
import { ConnectorError } from '../connector-error.ts'
import { assertPlainAddresses, RECIPIENTS } from '../inputs/email-address.ts'
import { integer, NO_INPUT, text } from '../inputs/fields.ts'
import { read, write } from '../operation-table.ts'
import { CONTAINER_NAME, MacConnector, type MacConnectorOptions, type MacOperation } from './mac-connector.ts'
import { ACCOUNTS_SCRIPT, LIST_SCRIPT, READ_SCRIPT, SEND_SCRIPT } from './mail-scripts.ts'

/**
 * Upper bound of "limit". The description of "messages.list" spells out 50 and 20 by hand, so
 * change them together.
 */
const MAX_MESSAGES = 50
const MAX_BODY_CHARS = 20_000

const OPERATIONS: MacOperation[] = [
  read('accounts.list', {
    title: 'List mail accounts',
    description: 'Lists the mail accounts configured in Mail on this Mac.',
    input: NO_INPUT,
    run: jxa => jxa(ACCOUNTS_SCRIPT),
  }),
  read('messages.list', {
    title: 'List recent mail',
    description:
      'Lists recent messages from a mailbox — sender, subject, date, and read state. Bodies are not included. Gives 20, or up to 50 with "limit".',
    input: z.strictObject({
      mailbox: CONTAINER_NAME.optional(),
      limit: integer(1, MAX_MESSAGES).default(20),
      unreadOnly: z.boolean().default(false),
    }),
    // The order must match what `main` in the script unpacks. An absent mailbox arrives there as
    // the empty text, which means the inbox, and `true` arrives as "true".
    run: (jxa, { mailbox, limit, unreadOnly }) => jxa(LIST_SCRIPT, mailbox, limit, unreadOnly),
  }),
  read('messages.read', {
    title: 'Read one message',
    description: 'Reads the full text of one message, truncated to a bounded length.',
    input: z.strictObject({ id: text(1, 100), mailbox: CONTAINER_NAME.optional() }),
    async run(jxa, { id, mailbox }) {
      // A body of 25,000 characters comes back as its first 20,000, with `truncated` set to true.
      const message = await jxa(READ_SCRIPT, id, MAX_BODY_CHARS, mailbox)
      // The script answers null both for an id that does not start with a number and for one that
      // matches no message. A mailbox that does not exist makes the script throw instead.
      if (message === null)
        throw new ConnectorError('MESSAGE_NOT_FOUND', 'No message with that id is in the inbox.')
      return message
    },
  }),
  write('messages.send', {
    title: 'Send mail',
    // Mail itself turns whatever a script writes into a quotation.
    description:
      'Sends one message from the default account. Many recipients see its text as a quotation, and some see none: tell the person first.',
    input: z.strictObject({
      to: RECIPIENTS.min(1),
      cc: RECIPIENTS.default([]),
      subject: text(1, 500),
      body: text(0, 50_000),
    }),
    check: ({ to, cc }) =>
      assertPlainAddresses([...to, ...cc], 'Give one address per recipient, with no display name.'),
    // Lists travel as JSON, because plain conversion to text would join two addresses with a comma
    // and the script's `JSON.parse` would fail.
    run: (jxa, { to, cc, subject, body }) =>
      jxa(SEND_SCRIPT, subject, body, JSON.stringify(to), JSON.stringify(cc)),
  }),
]

export class MacMailConnectorAdapter extends MacConnector {
  constructor(options: MacConnectorOptions = {}) {
    super({ id: 'macos-mail', scopes: ['mail.read', 'mail.send'], operations: OPERATIONS }, options)
  }
}
