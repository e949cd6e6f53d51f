import { COLUMNS } from './columns-script.ts'

// JavaScript for Automation. Reading a property is a call, and each one is a round trip to the app.

/**
 * "mailboxes" of the app itself holds only those "On My Mac"; each account has its own. Two accounts may each have an
 * "Archive". The inbox of all accounts has a name too, which is none of a mailbox.
 */
const MAILBOXES = `
function mailboxesNamed(name) {
  const app = Application('Mail')
  if (!name || name === app.inbox.name()) return [app.inbox]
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

/** Never asks for all messages, of which a mailbox may hold 50,000: it takes the first, in Mail's own order. */
export const LIST_SCRIPT = `${MAILBOXES}${COLUMNS}
function firstOf(mailbox, most) {
  const { messages } = mailbox
  return Array.from({ length: Math.min(most, messages.length) }, (_, i) => summaryOf(messages[i]))
}

function unreadOf(mailbox, most) {
  const unread = mailbox.messages.whose({ readStatus: false })
  const [ids, subjects, senders, dates] = columnsOf(unread, 'id', 'subject', 'sender', 'dateReceived')
  return ids.slice(0, most).map((id, i) => {
    return { id: String(id), subject: subjects[i], sender: senders[i], date: dates[i].toISOString(), read: false }
  })
}

function main([name, limit, unreadOnly]) {
  const most = parseInt(limit, 10)
  const list = unreadOnly === 'true' ? unreadOf : firstOf
  const listed = mailboxesNamed(name).flatMap(mailbox => {
    const mailboxName = mailbox.name()
    return list(mailbox, most).map(message => ({ ...message, mailbox: mailboxName }))
  })
  return JSON.stringify(listed.sort((a, b) => Date.parse(b.date) - Date.parse(a.date)).slice(0, most))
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
