import { COLUMNS } from './columns-script.ts'

// JavaScript for Automation. Reading a property is a call, and each one is a round trip to the app.

/**
 * "mailboxes" of the app itself holds only those "On My Mac"; each account has its own. Two accounts may each have an
 * "Archive". The inbox of all accounts lists its messages in no order, and in another one at each call, so those of the
 * accounts take its place.
 */
const MAILBOXES = `
function mailboxesNamed(name) {
  const app = Application('Mail')
  if (!name || name === app.inbox.name()) {
    const inboxes = app.inbox.mailboxes()
    return inboxes.length > 0 ? inboxes : [app.inbox]
  }
  const named = owner => owner.mailboxes.name().flatMap((each, i) => (each === name ? [owner.mailboxes[i]] : []))
  const found = [app, ...app.accounts()].flatMap(named)
  if (found.length === 0) throw new Error('No such mailbox. (-1728)')
  return found
}

function summaryOf(message) {
  return {
    id: String(message.id()),
    subject: message.subject(),
    sender: message.sender(),
    date: message.dateReceived().toISOString(),
    read: message.readStatus(),
  }
}`

export const ACCOUNTS_SCRIPT = `
function main() {
  const accounts = Application('Mail').accounts().map(account => ({
    name: account.name(),
    address: (account.emailAddresses() || [])[0] || null,
    enabled: account.enabled(),
  }))
  return JSON.stringify(accounts)
}`

/**
 * A mailbox may hold 50,000 messages. Mail takes minutes to filter them, and a second for each that is named by its place,
 * but only a moment for a whole column or for one that is named by its id.
 */
export const LIST_SCRIPT = `${MAILBOXES}${COLUMNS}
function main([name, limit, unreadOnly]) {
  const found = mailboxesNamed(name).flatMap(({ messages }) => {
    const [ids, dates, read] = columnsOf(messages, 'id', 'dateReceived', 'readStatus')
    return ids.map((id, i) => ({ messages, id, date: dates[i], read: read[i] }))
  })
  const newest = found
    .filter(({ read }) => unreadOnly !== 'true' || !read)
    .sort((a, b) => b.date - a.date)
    .slice(0, parseInt(limit, 10))
  const mailbox = name || Application('Mail').inbox.name()
  const listed = newest.flatMap(({ messages, id }) => {
    try {
      return [{ ...summaryOf(messages.byId(id)), mailbox }]
    } catch (error) {
      // A rule or a phone has moved it away meanwhile.
      if (error.errorNumber === -1728) return []
      throw error
    }
  })
  return JSON.stringify(listed)
}`

export const READ_SCRIPT = `${MAILBOXES}
function main([id, maxChars, name]) {
  const number = parseInt(id, 10)
  const mailboxes = Number.isNaN(number) ? [] : mailboxesNamed(name)
  const [message] = mailboxes.flatMap(mailbox => mailbox.messages.whose({ id: number })())
  if (!message) return 'null'
  const content = message.content() || ''
  const most = parseInt(maxChars, 10)
  return JSON.stringify({ ...summaryOf(message), body: content.slice(0, most), truncated: content.length > most })
}`

export const SEND_SCRIPT = `
function main([subject, content, toList, ccList]) {
  const app = Application('Mail')
  const to = JSON.parse(toList)
  const cc = JSON.parse(ccList)
  const message = app.OutgoingMessage({ subject, content, visible: false }).make()
  for (const address of to) message.toRecipients.push(app.Recipient({ address }))
  for (const address of cc) message.ccRecipients.push(app.Recipient({ address }))
  if (message.send() === false) throw new Error('Mail did not send the message.')
  return JSON.stringify({ sent: true, to, cc, subject })
}`
