/*
 * Drives the Calendar, Mail and Reminders adapters from `invoke` down to their scripts, which run
 * against plain objects in place of the apps. A test describes an app's data, calls operations by
 * name, and checks the answer or what the script changed in those objects. The objects are shared
 * by reference, so a test can read them afterwards or alter them between two calls. The first
 * tests stay above the scripts: they cover the search for the app and the mapping of failed runs
 * to error codes.
 */
import { describe, expect, test, vi } from 'vitest'
import { AutomationError } from './automation.ts'
import { MacCalendarConnectorAdapter } from './calendar.ts'
import { MacMailConnectorAdapter } from './mail.ts'
import { MacRemindersConnectorAdapter } from './reminders.ts'
import { type AppObject, scriptableApps } from './scriptable-apps.fixture.ts'

/**
 * Lets the tests run on any system: the adapter believes that it is on a Mac and that the app is
 * installed.
 */
const ON_A_MAC = { platform: () => true, probe: () => true }

/**
 * The calls come already approved, so that operations that write get as far as their script.
 */
function driving(Adapter: typeof MacMailConnectorAdapter, apps: Record<string, AppObject>) {
  const adapter = new Adapter({ ...ON_A_MAC, run: scriptableApps(apps) })
  return (operation: string, input?: object) => adapter.invoke({ operation, input, approved: true })
}
/**
 * Hours count from midnight UTC on 7 March 2026 and may leave the day: -200 is 26 February, 16:00.
 */
const at = (hour: number) => new Date(Date.UTC(2026, 2, 7, hour))
const utc = (hour: number) => at(hour).toISOString()

test('an app is looked for on a Mac only, and again after a revoke', async () => {
  const probe = vi.fn(() => false)
  const elsewhere = new MacMailConnectorAdapter({ probe, platform: () => false })
  await expect(elsewhere.invoke({ operation: 'accounts.list' })).rejects.toThrow(
    'macos-mail is unavailable: Mail automation is only available on macOS.',
  )
  const mail = new MacMailConnectorAdapter({ ...ON_A_MAC, probe })
  // The first look is remembered. The second status must not probe again, which the single
  // recorded call below proves; that count also shows that nothing was looked for off the Mac.
  await mail.status()
  expect(await mail.status()).toMatchObject({
    state: 'unavailable',
    reason: 'Mail is not installed on this Mac.',
  })
  expect(probe.mock.calls).toEqual([[['/System/Applications/Mail.app', '/Applications/Mail.app']]])
  probe.mockReturnValue(true)
  // Revoking drops the remembered answer. Without it the app would still count as missing, though
  // the probe now finds it.
  await mail.revoke()
  expect(await mail.status()).toMatchObject({ state: 'connected' })
})

// Only a timeout leaves open whether the app has acted; the other two are reported as having had
// no effect.
test.each([
  ['denied', 'CONNECTOR_UNAVAILABLE', false],
  ['failed', 'AUTOMATION_FAILED', false],
  ['timeout', 'AUTOMATION_FAILED', true],
] as const)('a run that ends as %s fails with %s, in doubt: %s', async (kind, code, mayHaveTakenEffect) => {
  const mail = new MacMailConnectorAdapter({
    ...ON_A_MAC,
    run: () => Promise.reject(new AutomationError(kind, '')),
  })
  await expect(mail.invoke({ operation: 'accounts.list' })).rejects.toMatchObject({
    code,
    mayHaveTakenEffect,
  })
})

describe('Calendar', () => {
  const event = (uid: string, from: number, to: number) => ({ uid, startDate: at(from), endDate: at(to) })
  const range = { start: utc(10), end: utc(14) }

  test('lists the events that overlap a range, then the series that may, and says when it cut', async () => {
    const series = (uid: string, from: number, to: number, recurrence: string) => ({
      ...event(uid, from, to),
      recurrence,
    })
    // Traced for the range from 10 to 14: "before" ends at 10 and "after" starts at 14, and
    // touching is not overlapping. The day before the range is 20260306, so the series until
    // 20260301 is out and the one until 20260307 stays. "weekly" has no end and stays, while
    // "begins later" starts at 15 and is out.
    const calendars = [
      {
        name: 'Work',
        writable: true,
        events: [
          { ...series('weekly', -200, -199, 'FREQ=WEEKLY;BYDAY=SA'), excludedDates: [at(-32)] },
          series('ends today', -100, -99, 'FREQ=DAILY;UNTIL=20260307T090000Z'),
          series('ended', -100, -99, 'FREQ=DAILY;UNTIL=20260301'),
          series('begins later', 15, 16, 'FREQ=DAILY'),
          event('before', 9, 10),
          event('noon', 12, 13),
          event('after', 14, 15),
        ],
      },
      {
        name: 'Home',
        writable: false,
        events: [{ ...event('running', 8, 11), summary: 'Walk', alldayEvent: false }],
      },
    ]
    const call = driving(MacCalendarConnectorAdapter, { Calendar: { calendars } })
    expect(await call('calendars.list')).toEqual(calendars.map(({ name, writable }) => ({ name, writable })))
    // Single events come first by their start, 8 before 12, although "running" is in the second
    // calendar. The series follow, again by start.
    expect(await call('events.list', range)).toMatchObject({
      events: [
        {
          id: 'running',
          title: 'Walk',
          start: utc(8),
          end: utc(11),
          allDay: false,
          location: null,
          calendar: 'Home',
        },
        { id: 'noon' },
        {
          id: 'weekly',
          start: utc(-200),
          repeating: true,
          rule: 'FREQ=WEEKLY;BYDAY=SA',
          excludedDates: [utc(-32)],
        },
        { id: 'ends today', excludedDates: [] },
      ],
      truncated: false,
    })
    // Four entries match. The cut comes after the sorting, so the earliest single event is the one
    // that is left.
    const first = await call('events.list', { ...range, limit: 1 })
    expect(first).toMatchObject({ events: [{ id: 'running' }], truncated: true })
    const home = await call('events.list', { ...range, calendar: 'Home' })
    expect(home).toMatchObject({ events: [{ id: 'running' }], truncated: false })
    await expect(call('events.list', { ...range, calendar: 'None' })).rejects.toThrow('-1728')
  })

  test('creates an event in the first calendar that takes one, also of several with one name', async () => {
    const calendars: AppObject[] = [
      { name: 'Holidays', writable: false },
      { name: 'Work', writable: false },
      { name: 'Work', writable: true },
    ]
    const call = driving(MacCalendarConnectorAdapter, { Calendar: { calendars } })
    // No calendar is named, so the first two are passed over as read-only and the event lands in
    // the third.
    const receipt = await call('events.create', { ...range, title: 'Lunch', notes: 'Early' })
    expect(receipt).toEqual({ created: true, id: 'new', title: 'Lunch', ...range, calendar: 'Work' })
    expect(calendars[2]?.events).toMatchObject([
      { summary: 'Lunch', startDate: at(10), description: 'Early' },
    ])
    // The name fits two calendars, of which the first is read-only. Taking the first match instead
    // of the first writable one would fail here.
    await call('events.create', { ...range, title: 'Tea', calendar: 'Work' })
    expect(calendars[2]?.events).toHaveLength(2)
    await expect(call('events.create', { ...range, title: 'T', calendar: 'Holidays' })).rejects.toThrow(
      'writable',
    )
  })

  // A bare date is midnight UTC. The first row covers 0 days; in the second, January to April make
  // 31 + 28 + 31 + 30 = 120 days, and the one millisecond more is rounded up to 121.
  test.each([
    ['2026-01-01', 'The end of the range must be after its start.'],
    ['2026-05-01T00:00:00.001Z', 'Ask for at most 120 days at a time; that range covers 121.'],
    ['2026-02-30', 'Expected an ISO 8601 date-time.'],
  ])('refuses an event from New Year to %s', async (end, refusal) => {
    // No app is described, as each of these inputs must be refused before a script runs.
    const call = driving(MacCalendarConnectorAdapter, {})
    await expect(call('events.create', { title: 'T', start: '2026-01-01', end })).rejects.toThrow(refusal)
  })
})

describe('Mail', () => {
  const message = (id: number, readStatus: boolean, hour = 9) => ({
    id,
    readStatus,
    subject: 'Hi',
    sender: 'Ada',
    dateReceived: at(hour),
  })
  /** More than can be asked one by one. */
  const MANY = Array.from({ length: 450 }, (_, i) => message(100 + i, true))
  // The subject looks like an option of osascript and holds quotes, yet must arrive unchanged as
  // data.
  const draft = { to: ['a@x.org'], cc: ['b@x.org'], subject: '-e "Hi"', body: 'Text' }

  test('lists and reads messages, in the inbox unless another mailbox is named', async () => {
    // The body is one character over the 20,000 that a read returns, which sets `truncated`.
    const old = { ...message(4, true), dateReceived: at(8), content: 'x'.repeat(20_001) }
    const call = driving(MacMailConnectorAdapter, {
      Mail: {
        accounts: [
          { name: 'Work', emailAddresses: [], enabled: true, mailboxes: [{ name: 'Old', messages: [old] }] },
        ],
        inbox: {
          name: 'All Inboxes',
          mailboxes: [
            { name: 'INBOX', messages: [...MANY, message(2, false, 10)] },
            { name: 'Posteingang', messages: [message(3, false), message(1, true, 11)] },
          ],
        },
        // Only those that belong to no account.
        mailboxes: [{ name: 'Old', messages: [message(5, true)] }],
      },
    })
    expect(await call('accounts.list')).toEqual([{ name: 'Work', address: null, enabled: true }])
    // "Old" exists in an account and outside any account. Both are read and merged, the newest
    // first: message 5 is from hour 9, message 4 from hour 8.
    expect(await call('messages.list', { mailbox: 'Old' })).toMatchObject([{ id: '5' }, { id: '4' }])
    // The two newest lie in different mailboxes of the inbox, at hours 11 and 10, so the merge
    // must come before the limit.
    expect(await call('messages.list', { mailbox: 'All Inboxes', limit: 2 })).toMatchObject([
      { id: '1' },
      { id: '2' },
    ])
    await expect(call('messages.list', { mailbox: 'None' })).rejects.toThrow('-1728')
    // Message 2 stands behind 450 that are read. Filtering has to come before the limit, or the
    // answer would be empty.
    expect(await call('messages.list', { unreadOnly: true, limit: 1 })).toEqual([
      { id: '2', subject: 'Hi', sender: 'Ada', date: utc(10), read: false, mailbox: 'All Inboxes' },
    ])
    const read = await call('messages.read', { id: '4', mailbox: 'Old' })
    expect(read).toMatchObject({ id: '4', body: 'x'.repeat(20_000), truncated: true })
    // The message exists, but only in "Old"; without a mailbox the search is in the inbox.
    await expect(call('messages.read', { id: '4' })).rejects.toMatchObject({ code: 'MESSAGE_NOT_FOUND' })
  })

  test('leaves out a message that is moved away while they are listed', async () => {
    let looks = 0
    const moved = {
      ...message(1, false),
      // Defined after the spread, so that it replaces the plain id. It gives 1 for the first two
      // looks and 0 from then on, as if the message had gone in between.
      get id() {
        return looks++ < 2 ? 1 : 0
      },
    }
    const inbox = { name: 'INBOX', messages: [moved, message(2, false)] }
    const call = driving(MacMailConnectorAdapter, { Mail: { inbox } })
    expect(await call('messages.list')).toMatchObject([{ id: '2' }])
  })

  test('sends to plain addresses only, and reports success only when Mail does', async () => {
    // Kept in a variable because the test switches `offline` on later, in the same object that the
    // script sees.
    const Mail = { offline: false, outgoingMessages: [] }
    const call = driving(MacMailConnectorAdapter, { Mail })
    await expect(call('messages.send', { ...draft, cc: ['eve@evil.example(.example.com)'] })).rejects.toThrow(
      'is not a plain email address. Give one address per recipient, with no display name.',
    )
    const { to, cc, subject } = draft
    expect(await call('messages.send', draft)).toEqual({ sent: true, to, cc, subject })
    const recipients = { toRecipients: [{ address: 'a@x.org' }], ccRecipients: [{ address: 'b@x.org' }] }
    // Exactly one message is there, so the refused draft above has left nothing behind in Mail.
    expect(Mail.outgoingMessages).toMatchObject([
      { subject, content: 'Text', visible: false, sent: true, ...recipients },
    ])
    Mail.offline = true
    await expect(call('messages.send', draft)).rejects.toThrow('Mail did not send the message.')
  })
})

test('Reminders lists what is open in the default list, and adds to a named one', async () => {
  const open = { id: 'r1', name: 'Call', completed: false, body: '', dueDate: at(9) }
  const done = { id: 'r2', name: 'Pay', completed: true, body: 'n'.repeat(2001) }
  // With these the list holds 301 completed reminders and one open one.
  const more = Array.from({ length: 300 }, (_, i) => ({ ...done, id: `old${i}` }))
  const defaultList = { id: 'l1', name: 'Inbox', reminders: [open, done, ...more] }
  const shop = { id: 'l2', name: 'Shop', reminders: [] }
  const call = driving(MacRemindersConnectorAdapter, {
    Reminders: { defaultList, lists: [defaultList, shop] },
  })
  expect(await call('lists.list')).toEqual([
    { id: 'l1', name: 'Inbox' },
    { id: 'l2', name: 'Shop' },
  ])
  // Only the open reminder is listed, and its empty body becomes null.
  expect(await call('reminders.list')).toEqual([
    { id: 'r1', title: 'Call', completed: false, due: utc(9), notes: null, list: 'Inbox' },
  ])
  // A missing due date becomes null, and the notes of 2001 characters are cut to 2000.
  expect(await call('reminders.list', { completed: true, limit: 1 })).toMatchObject([
    { due: null, notes: 'n'.repeat(2000) },
  ])
  // A bare date falls on midnight UTC, which is `at(0)`.
  const receipt = await call('reminders.create', { title: 'Milk', list: 'Shop', due: '2026-03-07' })
  expect(receipt).toEqual({ created: true, id: 'new', title: 'Milk', due: utc(0), list: 'Shop' })
  expect(shop.reminders).toMatchObject([{ name: 'Milk', dueDate: at(0) }])
})
