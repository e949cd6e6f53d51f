// JavaScript for Automation. Reading a property is a call, and each one is a round trip to the app.

const MAILBOXES = `
function mailboxNamed(name) {
  const app = Application('Mail')
  return name ? app.mailboxes.byName(name) : app.inbox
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
function run() {
  const accounts = Application('Mail').accounts().map(account => ({
    name: account.name(),
    address: (account.emailAddresses() || [])[0] || null,
    enabled: account.enabled(),
  }))
  return JSON.stringify(accounts)
}`

export const LIST_SCRIPT = `${MAILBOXES}
function run([name, limit, unreadOnly]) {
  const mailbox = mailboxNamed(name)
  const mailboxName = mailbox.name()
  const listed = []
  for (const message of mailbox.messages()) {
    if (listed.length >= parseInt(limit, 10)) break
    if (unreadOnly === 'true' && message.readStatus()) continue
    listed.push({ ...summaryOf(message), mailbox: mailboxName })
  }
  return JSON.stringify(listed)
}`

export const READ_SCRIPT = `${MAILBOXES}
function run([id, maxChars, name]) {
  const number = parseInt(id, 10)
  const [message] = Number.isNaN(number) ? [] : mailboxNamed(name).messages.whose({ id: number })()
  if (!message) return 'null'
  const content = message.content() || ''
  const most = parseInt(maxChars, 10)
  return JSON.stringify({ ...summaryOf(message), body: content.slice(0, most), truncated: content.length > most })
}`

export const SEND_SCRIPT = `
function run([subject, content, toList, ccList]) {
  const app = Application('Mail')
  const to = JSON.parse(toList)
  const cc = JSON.parse(ccList)
  const message = app.OutgoingMessage({ subject, content, visible: false }).make()
  for (const address of to) message.toRecipients.push(app.Recipient({ address }))
  for (const address of cc) message.ccRecipients.push(app.Recipient({ address }))
  if (message.send() === false) throw new Error('Mail did not send the message.')
  return JSON.stringify({ sent: true, to, cc, subject })
}`
