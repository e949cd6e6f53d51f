/*
 * Runs the cloud connector adapters through a registry against a provider started for each call,
 * and checks both ends: the request that went out and what the caller gets back. All tests go
 * through call, which folds the two endings into one value: data stays as it is, a failure becomes
 * a string of code and message. The tables lead from exchanges that succeed, over masked or
 * malformed input that must not cause a request, to answers that must count as failures. The
 * single tests between them cover encodings and time zones, where the expected value has to be
 * worked out.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { ConnectorRegistry } from '../connector-registry.ts'
import { GitHubConnectorAdapter as GitHub } from './github.ts'
import { GmailConnectorAdapter as Gmail } from './gmail.ts'
import { GoogleCalendarConnectorAdapter as Calendar } from './google-calendar.ts'
import { GoogleDriveConnectorAdapter as Drive } from './google-drive.ts'
import { LinearConnectorAdapter as Linear } from './linear.ts'
import { NotionConnectorAdapter as Notion } from './notion.ts'
import { endless, fixedToken, raw, startProvider } from './provider.fixture.ts'
import { SlackConnectorAdapter as Slack } from './slack.ts'

/**
 * The class itself, not an instance, so that call can construct whichever adapter a row names. The
 * other classes have to be assignable to it, and so must accept the same constructor options.
 */
type Adapter = typeof Slack

/** One approved call through the registry: its data or its failure, and what the provider was sent. */
async function call(Adapter: Adapter, operation: string, input: object, answer: object = {}) {
  const { origin, seen } = await startProvider(answer)
  // With apiBase the adapter talks to the provider just started instead of the public service,
  // which is why its request can be read back from seen.
  const adapter = new Adapter({ secrets: fixedToken(), apiBase: origin })
  const registry = new ConnectorRegistry()
  registry.register(adapter)
  // Both handlers go into one then, so a refusal becomes a value and the test can still look at
  // what was sent. A failure reads like "GITHUB_BAD_RESPONSE: GitHub returned ...", which lets the
  // tables match on the code, the message or both.
  const outcome = await registry.invoke(adapter.id, { operation, input, approved: true }).then(
    ({ data }) => data,
    ({ code, message }) => `${code}: ${message}`,
  )
  // Only the first request is looked at. It is undefined if the adapter gave up before it sent
  // one, and the tests for refused input rely on that.
  return { outcome, sent: seen[0] }
}

const REPO = { owner: 'ada', repo: 'engine.js' }
/**
 * 32 hex digits without dashes. A row further down appends "/.." to it and expects a refusal,
 * since the id becomes part of a request path.
 */
const PAGE = '0123456789abcdef0123456789abcdef'
/**
 * The commas are percent-encoded here, while the fields of Drive's account.get stay as they are.
 * The lines are compared as text, so the two spellings are not interchangeable.
 */
const FIELDS = 'fields=id%2Cname%2CmimeType%2CmodifiedTime%2Csize%2CwebViewLink%2Cparents'
/**
 * Valid as it stands, even with an empty body. Rows spread it and spoil one member, so the refusal
 * can only come from that member.
 */
const MAIL = { to: ['ada@example.org'], subject: 'Hi', body: '' }
/**
 * Bare dates, which events.list sends as midnight UTC: the start becomes 2026-03-07T00:00:00.000Z.
 * With the end set to the start, the range is empty and is refused.
 */
const DAY = { start: '2026-03-07', end: '2026-03-08' }
/**
 * The URL-safe alphabet without padding, in which Gmail carries both the parts of a mail and a
 * whole mail to be sent.
 */
const base64 = (text: string) => Buffer.from(text).toString('base64url')
/**
 * Compares only the operation that a GraphQL document opens with, so its fields can change freely.
 * The word boundary keeps a longer operation name from passing. The argument is put into a regular
 * expression unescaped, so it must hold no special characters.
 */
const document = (start: string) => expect.stringMatching(`^${start}\\b`)

interface Exchange {
  input?: object
  /**
   * Method, path and query in one string, so the order of the parameters and their encoding count
   * as well. Values may be converted on the way: Slack's latest of 1970-01-02T00:00Z goes out as
   * 86400, the seconds since 1970, while an oldest of 1.5 passes unchanged.
   */
  line: string
  /**
   * Names are in lower case, and only those listed are compared.
   */
  headers?: object
  /**
   * Compared in full; without it, the row claims that the request had no body. In the Calendar
   * row, 09:00 in Paris has no offset of its own and is sent as 07:00Z, as Paris is two hours
   * ahead of UTC in July, while 08:00Z stays.
   */
  body?: object
  /**
   * What the provider replies, an empty object if left out. Many answers lack members or hold an
   * empty entry on purpose, to show what the adapter makes of the gaps.
   */
  answer?: object
  /**
   * A part of the data is enough. The downloaded Drive file is 262,144 bytes, exactly the limit: 3
   * for the byte order mark, which the content loses, and 262,141 for the letters.
   */
  result?: object
}

// The two mails show how a body is chosen. In the first, the nested plain text wins over the HTML
// before it, and 5 characters of "Grüße!" leave "Grüße", marked as truncated. In the second, the
// plain part is blank, so the HTML is turned into text: title, style and comments vanish, table
// cells are split by tabs, and web links get numbers. Equal addresses share a number, a mailto
// link gets none, and a link that opens inside another ends it, hence "help [2]pay [1]". Of
// several Subject headers, the last that is not empty counts.
test.each<[Adapter, string, Exchange]>([
  [
    GitHub,
    'repo.get',
    {
      input: REPO,
      line: 'GET /repos/ada/engine.js',
      headers: { accept: 'application/vnd.github+json', 'x-github-api-version': '2026-03-10' },
      answer: { id: '7', full_name: 'ada/engine.js', description: '', private: true },
      result: { id: null, fullName: 'ada/engine.js', description: '', private: true },
    },
  ],
  [
    GitHub,
    'issues.list',
    {
      input: REPO,
      line: 'GET /repos/ada/engine.js/issues?state=open&per_page=30&page=1',
      answer: [
        { number: 1, user: { login: 'ada' }, labels: ['bug', { name: 'ui' }, {}], pull_request: {} },
        null,
      ],
      result: [
        { number: 1, author: 'ada', labels: ['bug', 'ui'], isPullRequest: true },
        { isPullRequest: false },
      ],
    },
  ],
  [
    GitHub,
    'issues.create',
    {
      input: { ...REPO, title: 'T', body: '', labels: [] },
      line: 'POST /repos/ada/engine.js/issues',
      body: { title: 'T', body: '', labels: [] },
    },
  ],
  [
    GitHub,
    'pulls.createDraft',
    {
      input: { ...REPO, title: 'T', head: 'fix/ü', base: 'main' },
      line: 'POST /repos/ada/engine.js/pulls',
      body: { title: 'T', head: 'fix/ü', base: 'main', draft: true },
      answer: { draft: true, head: { ref: 'fix/ü' } },
      result: { draft: true, head: 'fix/ü', base: null },
    },
  ],
  [
    Drive,
    'account.get',
    {
      line: 'GET /drive/v3/about?fields=user(displayName,emailAddress)',
      answer: { user: { emailAddress: 'ada@example.org' } },
      result: { displayName: null, email: 'ada@example.org' },
    },
  ],
  [
    Drive,
    'files.get',
    {
      input: { fileId: 'f_1' },
      line: `GET /drive/v3/files/f_1?${FIELDS}`,
      answer: { size: '12' },
      result: { sizeBytes: 12, isFolder: false },
    },
  ],
  [
    Drive,
    'files.download',
    {
      input: { fileId: 'f' },
      line: 'GET /drive/v3/files/f?alt=media',
      answer: raw(200, `\ufeff${'x'.repeat(262_141)}`),
      result: { fileId: 'f', bytes: 262_144, content: 'x'.repeat(262_141) },
    },
  ],
  [
    Drive,
    'files.update',
    {
      input: { fileId: 'f', content: '{"as":"it is"}', mimeType: 'text/x-data' },
      line: `PATCH /upload/drive/v3/files/f?uploadType=media&${FIELDS}`,
      headers: { 'content-type': 'text/x-data' },
      body: { as: 'it is' },
    },
  ],
  [
    Drive,
    'folders.create',
    {
      input: { name: 'Notes' },
      line: `POST /drive/v3/files?${FIELDS}`,
      body: { name: 'Notes', mimeType: 'application/vnd.google-apps.folder' },
      answer: { mimeType: 'application/vnd.google-apps.folder' },
      result: { isFolder: true, sizeBytes: null },
    },
  ],
  [
    Gmail,
    'accounts.list',
    {
      line: 'GET /gmail/v1/users/me/profile',
      answer: { emailAddress: 'ada@example.org', messagesTotal: 3 },
      result: [{ address: 'ada@example.org', messagesTotal: 3, threadsTotal: null }],
    },
  ],
  [
    Gmail,
    'messages.list',
    {
      input: { query: '', labelIds: ['A', 'B&C'] },
      line: 'GET /gmail/v1/users/me/messages?maxResults=25&labelIds=A&labelIds=B%26C',
      answer: { messages: [{ id: 'm' }, {}], nextPageToken: 'next' },
      result: { messages: [{ id: 'm', threadId: null }], nextPageToken: 'next' },
    },
  ],
  [
    Gmail,
    'messages.read',
    {
      input: { id: 'm', maxChars: 5 },
      line: 'GET /gmail/v1/users/me/messages/m?format=full',
      answer: {
        payload: {
          headers: [
            { name: 'Subject', value: 'Old' },
            { name: 'SUBJECT', value: 'New' },
            { name: 'Subject', value: '' },
            { name: 'Reply-To', value: 'ada@example.org' },
          ],
          parts: [
            { mimeType: 'text/html', body: { data: base64('<p>') } },
            {
              mimeType: 'multipart/alternative',
              parts: [
                { mimeType: 'text/plain', filename: '', body: { data: base64('Grüße!') } },
                { mimeType: 'multipart/mixed', parts: [{ filename: 'Bill.pdf' }] },
              ],
            },
          ],
        },
      },
      result: {
        subject: 'New',
        from: null,
        replyTo: 'ada@example.org',
        attachments: ['Bill.pdf'],
        body: 'Grüße',
        truncated: true,
      },
    },
  ],
  [
    Gmail,
    'messages.read',
    {
      input: { id: 'm' },
      line: 'GET /gmail/v1/users/me/messages/m?format=full',
      answer: {
        payload: {
          parts: [
            { mimeType: 'text/plain', body: { data: base64('\r\n \r\n') } },
            {
              mimeType: 'text/html',
              body: {
                data: base64(
                  '<title>T</title><style>p > a { x: y }</style>Hi<!--[if mso]><b>, Word</b><![endif]-->' +
                    '<p>Your<b>s</b>&nbsp;&#x26;\n ours</p><tr><td>Tea<td>€&#49;</tr>' +
                    '<a name=x href="https://x.org/?a=1&amp;b=2">Your <b>invoice</b></a>, <a href="mailto:a@x.org">mail</a> or ' +
                    "<A class='y' HREF='http://y.org'>help<a href=\"https://x.org/?a=1&amp;b=2\">pay</a>. Bye <",
                ),
              },
            },
          ],
        },
      },
      result: {
        body:
          'Hi\nYours & ours\nTea\t€1\nYour invoice [1], mail or help [2]pay [1]. Bye\n' +
          '[1] https://x.org/?a=1&b=2\n[2] http://y.org',
        truncated: false,
      },
    },
  ],
  [
    Gmail,
    'messages.send',
    {
      input: { to: ['a@x.org', 'b@x.org'], bcc: ['c@x.org'], subject: 'Ü', body: 'One\nTwo' },
      line: 'POST /gmail/v1/users/me/messages/send',
      body: {
        raw: base64(
          'To: a@x.org, b@x.org\r\nBcc: c@x.org\r\nSubject: =?UTF-8?B?w5w=?=\r\nMIME-Version: 1.0\r\n' +
            'Content-Type: text/plain; charset=UTF-8\r\nContent-Transfer-Encoding: quoted-printable\r\n\r\nOne\r\nTwo',
        ),
      },
      result: { sent: true, cc: [], bccCount: 1 },
    },
  ],
  [
    Calendar,
    'calendars.list',
    {
      input: { pageToken: 'p' },
      line: 'GET /calendar/v3/users/me/calendarList?maxResults=100&pageToken=p',
      answer: { items: [{ id: 'c', summary: 'Work', primary: true }, {}] },
      result: { calendars: [{ name: 'Work', primary: true }], nextPageToken: null },
    },
  ],
  [
    Calendar,
    'events.list',
    {
      input: { ...DAY, calendarId: 'a/b?c' },
      line: 'GET /calendar/v3/calendars/a%2Fb%3Fc/events?timeMin=2026-03-07T00%3A00%3A00.000Z&timeMax=2026-03-08T00%3A00%3A00.000Z&maxResults=100&singleEvents=true&orderBy=startTime&showDeleted=false',
      answer: {
        items: [
          { id: 'e', start: { date: '2026-03-07' } },
          {},
          {
            id: 'f',
            attendees: [{ responseStatus: 'accepted' }, { self: true, responseStatus: 'declined' }],
          },
        ],
      },
      result: { events: [{ start: '2026-03-07', end: null, response: null }, { response: 'declined' }] },
    },
  ],
  [
    Calendar,
    'events.create',
    {
      input: {
        title: 'T',
        start: '2026-07-01T09:00',
        end: '2026-07-01T08:00Z',
        timeZone: 'Europe/Paris',
        location: '',
      },
      line: 'POST /calendar/v3/calendars/primary/events?sendUpdates=none',
      body: {
        summary: 'T',
        start: { dateTime: '2026-07-01T07:00:00.000Z', timeZone: 'Europe/Paris' },
        end: { dateTime: '2026-07-01T08:00:00.000Z', timeZone: 'Europe/Paris' },
      },
    },
  ],
  [
    Slack,
    'channels.list',
    {
      input: { cursor: 'c=' },
      line: 'GET /api/conversations.list?exclude_archived=true&limit=100&types=public_channel%2Cprivate_channel&cursor=c%3D',
      answer: {
        ok: true,
        channels: [{ id: 'C1', topic: { value: 'News' } }, {}],
        response_metadata: { next_cursor: '' },
      },
      result: { channels: [{ id: 'C1', topic: 'News', private: false }], nextCursor: null },
    },
  ],
  [
    Slack,
    'messages.list',
    {
      input: { oldest: '1.5', latest: '1970-01-02T00:00Z', channel: 'C1' },
      line: 'GET /api/conversations.history?channel=C1&limit=15&oldest=1.5&latest=86400',
      answer: {
        ok: true,
        messages: [{ ts: '2.5', bot_id: 'B1', files: [{ name: 'Bill.pdf' }] }, {}],
        has_more: true,
      },
      result: { messages: [{ user: 'B1', files: ['Bill.pdf'], replyCount: 0 }], hasMore: true },
    },
  ],
  [
    Slack,
    'messages.send',
    {
      input: { channel: 'C1', text: 'Hi', threadTs: '1.5' },
      line: 'POST /api/chat.postMessage',
      body: { channel: 'C1', text: 'Hi', thread_ts: '1.5' },
      answer: { ok: true, ts: '2.5' },
      result: { sent: true, channel: 'C1', ts: '2.5' },
    },
  ],
  [
    Notion,
    'account.get',
    {
      line: 'GET /v1/users/me',
      headers: { 'notion-version': '2026-03-11' },
      answer: { bot: { workspace_name: 'Home', owner: { user: { name: 'Ada' } } } },
      result: { workspaceName: 'Home', ownerName: 'Ada' },
    },
  ],
  [
    Notion,
    'pages.search',
    {
      input: { query: '' },
      line: 'POST /v1/search',
      body: {
        filter: { property: 'object', value: 'page' },
        sort: { direction: 'descending', timestamp: 'last_edited_time' },
        page_size: 50,
      },
      answer: {
        results: [
          {
            id: 'p',
            properties: { Name: { type: 'title', title: [{ plain_text: 'A' }, {}, { plain_text: 'B' }] } },
          },
          {},
        ],
      },
      result: { pages: [{ title: 'AB' }], hasMore: false },
    },
  ],
  [
    Notion,
    'pages.read',
    {
      input: { pageId: PAGE },
      line: `GET /v1/pages/${PAGE}/markdown`,
      answer: { unknown_block_ids: ['b', 1] },
      result: { id: PAGE, markdown: '', unknownBlockIds: ['b'] },
    },
  ],
  [
    Notion,
    'pages.create',
    {
      input: { parentPageId: PAGE, title: '2*3 [a_b] \\', markdown: '*Text*' },
      line: 'POST /v1/pages',
      body: { parent: { page_id: PAGE }, markdown: '# 2\\*3 \\[a_b\\] \\\\\n\n*Text*' },
    },
  ],
  [
    Notion,
    'pages.append',
    {
      input: { pageId: PAGE, markdown: 'More' },
      line: `PATCH /v1/pages/${PAGE}/markdown`,
      body: { type: 'insert_content', insert_content: { content: 'More' } },
    },
  ],
  [
    Notion,
    'pages.update',
    {
      input: { pageId: PAGE, markdown: '' },
      line: `PATCH /v1/pages/${PAGE}/markdown`,
      body: { type: 'replace_content', replace_content: { new_str: '' } },
      result: { id: PAGE, updated: true },
    },
  ],
  [
    Linear,
    'teams.list',
    {
      line: 'POST /graphql',
      body: { query: expect.not.stringContaining('url'), variables: { first: 50 } },
      answer: { data: { teams: { nodes: [{ key: 'ENG' }] } } },
      result: { teams: [{ key: 'ENG', url: null }] },
    },
  ],
  [
    Linear,
    'issues.list',
    {
      input: { teamId: 't' },
      line: 'POST /graphql',
      body: { query: document('query OrvoTeamIssues'), variables: { teamId: 't', first: 50, after: null } },
      answer: {
        data: { team: { issues: { nodes: [{ assignee: { name: 'Ada' } }], pageInfo: { endCursor: 'c' } } } },
      },
      result: {
        issues: [{ assignee: null, state: { type: null } }],
        pageInfo: { hasNextPage: false, endCursor: 'c' },
      },
    },
  ],
  [
    Linear,
    'issues.update',
    {
      input: { issueId: 'ENG-1', assigneeId: null },
      line: 'POST /graphql',
      body: {
        query: document('mutation OrvoIssueUpdate'),
        variables: { id: 'ENG-1', input: { assigneeId: null } },
      },
      answer: { data: { issueUpdate: { success: true, issue: { identifier: 'ENG-1' } } } },
      result: { identifier: 'ENG-1' },
    },
  ],
  [
    Linear,
    'comments.create',
    {
      input: { issueId: 'ENG-1', body: 'Hi' },
      line: 'POST /graphql',
      body: {
        query: document('mutation OrvoCommentCreate'),
        variables: { input: { issueId: 'ENG-1', body: 'Hi' } },
      },
      answer: { data: { commentCreate: { success: true, comment: { user: { name: 'Ada' } } } } },
      result: { user: { name: 'Ada' } },
    },
  ],
])('%o %s speaks as its provider expects', async (Adapter, operation, exchange) => {
  // A missing answer stays undefined here and gets its default in call. A missing result becomes
  // an empty object, so such a row checks the request and merely that the call succeeded.
  const { input = {}, line, headers = {}, body, answer, result = {} } = exchange
  const { outcome, sent } = await call(Adapter, operation, input, answer)
  // A failure arrives as a string, so this line rejects it with the message in view, also in rows
  // that expect no particular result.
  expect(outcome).toBeTypeOf('object')
  // Members that a row does not name are ignored, but arrays must have the same length. That is
  // how the rows prove that an empty entry is dropped, as from Calendar's list, or kept, as the
  // null among GitHub's issues is.
  expect(outcome).toMatchObject(result)
  expect(sent).toMatchObject({ line, headers })
  // Stricter than the lines above: a member too many fails as well. So the rows also fix what is
  // left out, such as the empty location of an event or the empty query of a Notion search, and
  // what is kept, such as the empty body and labels of a new issue.
  expect(sent?.body ? JSON.parse(sent.body) : undefined).toEqual(body)
})

// Each of these operations puts new text in the place of the old. The mask comes in two shapes,
// bare and with a kind after a colon, and either one anywhere in the text is enough for a refusal.
test.each([
  [Notion, 'pages.update', { pageId: PAGE, markdown: 'Key: [redacted:provider-key]' }],
  [Drive, 'files.update', { fileId: 'f', content: 'Password: [redacted]' }],
  [Linear, 'issues.update', { issueId: 'ENG-1', description: 'Use [redacted:jwt]' }],
])('%o %s does not write the mask of a secret over the secret', async (Adapter, operation, input) => {
  const { outcome, sent } = await call(Adapter, operation, input, {})
  // Both values are compared at once, so a failing run shows the outcome together with any request
  // that did go out.
  expect([outcome, sent]).toEqual([expect.stringMatching(/^MASKED_CONTENT/), undefined])
})

test('a mail arrives as it was written, and none of its lines is so long that a server breaks it', async () => {
  // Each piece is a trap for quoted-printable: characters of several bytes that a line break could
  // split, the equals sign that starts an escape, a percent sign, a run of 200 letters without a
  // space, both kinds of line ending, and a tab at the start of a line.
  const body = `${'Grüße 🥗 = 100 % '.repeat(9)}\nFrom ${'a'.repeat(200)}\r\n\tEnd 🥗`
  // The extra code unit is the first half of a surrogate pair. It is added only here because it
  // cannot come back as it was: alone, it has no UTF-8 form.
  const { sent } = await call(Gmail, 'messages.send', { ...MAIL, body: `${body}\ud83e` })
  const mail = Buffer.from(JSON.parse(sent?.body ?? '').raw, 'base64url').toString()
  // The first blank line ends the headers; the 4 skips its two line breaks.
  const encoded = mail.slice(mail.indexOf('\r\n\r\n') + 4)
  // At most 76 characters a line, the closing "=" of a soft break included. Spaces and tabs are
  // not in the permitted range, so they must be escaped too, as =20 and =09.
  for (const line of encoded.split('\r\n')) expect(line).toMatch(/^(?=.{0,76}$)(?:[!-<>-~]|=[\dA-F]{2})*=?$/)
  // Soft breaks have to go first, or their "=" would become a "%" without digits and the decoding
  // would throw. It would also throw if the percent sign of the text had been left unescaped, so
  // that is tested along with the rest.
  const decoded = decodeURIComponent(encoded.replaceAll('=\r\n', '').replaceAll('=', '%'))
  // A lone line feed and a full line break both arrive as CRLF, and the half surrogate as the
  // replacement character.
  expect(decoded).toBe(`${body.replace(/\r?\n/g, '\r\n')}\ufffd`)
})

test('a name cannot break out of the search expression of Drive', async () => {
  // The name is a\' or 'b. If only the quotes were escaped, its own backslash would pair up with
  // the added one, and the quote after them would end the string early.
  const { sent } = await call(Drive, 'files.list', { nameContains: "a\\' or 'b" })
  const query = new URLSearchParams(sent?.line.split('?')[1])
  // Without the escapes of JavaScript, the name reads a\\\' or \'b: the backslash is doubled, and
  // each quote has one before it.
  expect(query.get('q')).toBe("trashed=false and name contains 'a\\\\\\' or \\'b'")
})

test('a Slack message tells the day on which it was written, by the clock of the person', async () => {
  // Must come before the call, in which the date is worked out.
  vi.stubEnv('TZ', 'America/Los_Angeles')
  // Registered at once, so that the zone is restored even if an expectation fails, and later tests
  // do not inherit it.
  onTestFinished(() => void vi.unstubAllEnvs())
  // The whole seconds are midnight UTC on 29 December 2026. Los Angeles is eight hours behind in
  // winter, so the message belongs to 16:00 on the day before; a date taken from UTC would name
  // the wrong day.
  const answer = { ok: true, messages: [{ ts: '1798502400.000100' }] }
  const { outcome } = await call(Slack, 'messages.list', { channel: 'C1' }, answer)
  expect(outcome).toMatchObject({ messages: [{ date: '2026-12-28 16:00' }] })
})

test('a search for the mails of a day begins and ends at the midnight of the person', async () => {
  vi.stubEnv('TZ', 'Europe/Berlin')
  onTestFinished(() => void vi.unstubAllEnvs())
  // Berlin is an hour ahead of UTC in winter, so its midnight of 29 December is 23:00 UTC on the
  // 28th, or 1798498800. The two dates differ in separator and in leading zeros, and both must be
  // understood, while the brackets and the other word stay untouched.
  const { sent } = await call(Gmail, 'messages.list', { query: '(after:2026/12/29 before:2027-1-1) rye' })
  const query = new URLSearchParams(sent?.line.split('?')[1])
  expect(query.get('q')).toBe('(after:1798498800 before:1798758000) rye')
})

test('an upload to Drive carries the metadata and the content as two parts', async () => {
  const { sent } = await call(Drive, 'files.upload', { name: 'a.txt', content: 'Text\n', parentId: 'p' })
  // Turns the header into the line that separates the parts, which is the boundary with two dashes
  // before it. The boundary itself is not known beforehand, so the test takes it from the request.
  const boundary = sent?.headers['content-type']?.replace('multipart/related; boundary=', '--')
  // Split at CRLF only, so the line feed inside the content survives as part of one entry. The
  // last delimiter carries two more dashes, and the empty string at the end shows that a line
  // break follows it. No type was given, so text/plain is filled in. The metadata is compared as
  // text, which fixes the order of its members.
  expect(sent?.body.split('\r\n')).toEqual([
    ...[boundary, 'Content-Type: application/json; charset=UTF-8', ''],
    '{"name":"a.txt","mimeType":"text/plain","parents":["p"]}',
    ...[boundary, 'Content-Type: text/plain', '', 'Text\n', `${boundary}--`, ''],
  ])
})

// A refusal that starts with a line break and a name shows that the message puts the member at
// fault on a line of its own. Names such as ".." or "a/b?c" would otherwise change the path of the
// request. The limit on content counts bytes, not characters: 524,289 times "é" at two bytes each
// is 1,048,578, two more than 1 MB. 30 February has the right form but does not exist, and is
// refused rather than moved into March.
test.each<[Adapter, string, object, string]>([
  [GitHub, 'issues.list', { repository: 'a/b' }, 'takes owner, repo, state?, perPage?, page?.'],
  [GitHub, 'account.get', { all: true }, 'This operation takes no input.'],
  [GitHub, 'repo.get', { ...REPO, owner: '..' }, '\nowner: '],
  [GitHub, 'repo.get', { ...REPO, repo: 'a/b?c' }, '\nrepo: '],
  [
    GitHub,
    'pulls.createDraft',
    { ...REPO, title: 'T', head: 'a\nb', base: 'main' },
    'Git reference contains a control character.',
  ],
  [Drive, 'files.get', { fileId: '..' }, '\nfileId: '],
  [Drive, 'folders.create', { name: 'a/b' }, 'File names cannot contain slashes or control characters.'],
  [Drive, 'files.update', { fileId: 'f', content: 'é'.repeat(524_289) }, 'Content is limited to 1 MB.'],
  [Drive, 'files.upload', { name: 'a', content: '', mimeType: 'text/plain\r\nX: y' }, '\nmimeType: '],
  [Gmail, 'messages.read', { id: 'm\n' }, '\nid: '],
  [
    Gmail,
    'messages.send',
    { ...MAIL, to: 'ada@example.org' },
    'takes to: string[], cc?: string[], bcc?: string[], subject, body.',
  ],
  [
    Gmail,
    'messages.send',
    { ...MAIL, subject: 'Hi\nBcc: eve' },
    'INVALID_HEADER: subject cannot contain a line break.',
  ],
  [Gmail, 'messages.send', { ...MAIL, bcc: ['example.com:eve@evil.example'] }, 'INVALID_RECIPIENT'],
  [Calendar, 'events.list', { ...DAY, calendarId: '..' }, '\ncalendarId: '],
  [Calendar, 'events.list', { ...DAY, end: DAY.start }, 'Event range end must be after start.'],
  [
    Calendar,
    'events.create',
    { ...DAY, title: 'T', start: '2026-02-30' },
    'start: Expected an ISO 8601 date-time.',
  ],
  [
    Calendar,
    'events.create',
    { ...DAY, title: 'T', start: '2026-03-07T09:00', timeZone: 'Mars' },
    '\ntimeZone: ',
  ],
  [Slack, 'messages.list', { channel: 'C1&limit=9' }, '\nchannel: '],
  [Notion, 'pages.read', { pageId: `${PAGE}/..` }, '\npageId: '],
  [Linear, 'issues.update', { issueId: 'ENG-1' }, 'At least one issue field must be updated.'],
])('%o %s refuses bad input before it sends anything: %#', async (Adapter, operation, input, refusal) => {
  // The message may say more than the row quotes, but a request that reached the provider fails
  // the test in any case.
  expect(await call(Adapter, operation, input)).toEqual({
    outcome: expect.stringContaining(refusal),
    sent: undefined,
  })
})

// A status of 200 proves nothing here: Slack and Linear report errors inside such answers, and an
// answer of the wrong shape counts as a failure too. Where the status is bad and the body is no
// JSON, the operation decides: files.list complains of the body, files.download of the status, so
// that a 401 still reads as failed sign-in. The bytes 0x89 0x50 cannot be UTF-8, as 0x89 may only
// continue a character.
test.each<[Adapter, string, object, object, string]>([
  [GitHub, 'issues.list', REPO, {}, 'GITHUB_BAD_RESPONSE: GitHub returned an invalid issue list.'],
  [GitHub, 'repo.get', REPO, endless, 'GITHUB_RESULT_TOO_LARGE'],
  [Drive, 'files.list', {}, raw(502, '<html>'), 'GOOGLE_BAD_RESPONSE: Google returned a non-JSON response.'],
  [
    Drive,
    'files.download',
    { fileId: 'f' },
    endless,
    'The file is larger than the 262144 byte connector limit.',
  ],
  [Drive, 'files.download', { fileId: 'f' }, raw(200, Uint8Array.of(0x89, 0x50)), 'GOOGLE_NOT_TEXT'],
  [
    Drive,
    'files.download',
    { fileId: 'f' },
    raw(401, '<html>'),
    'GOOGLE_AUTH_FAILED: Google Drive request failed with status 401',
  ],
  [
    Slack,
    'account.get',
    {},
    { ok: false, error: 'token_revoked' },
    'SLACK_AUTH_FAILED: Slack request failed: token_revoked.',
  ],
  [
    Slack,
    'messages.send',
    { channel: 'C1', text: 'Hi' },
    [],
    'SLACK_REQUEST_FAILED: Slack request failed: unknown_error.',
  ],
  [
    Linear,
    'account.get',
    {},
    { errors: [{ extensions: { code: 'AUTHENTICATION_ERROR' } }] },
    'LINEAR_AUTH_FAILED',
  ],
  [
    Linear,
    'issues.read',
    { issueId: 'E-1' },
    { errors: [{ message: 'Gone' }] },
    'LINEAR_GRAPHQL_FAILED: Linear request failed: Gone',
  ],
  [
    Linear,
    'issues.create',
    { teamId: 't', title: 'T' },
    { data: {} },
    'LINEAR_WRITE_FAILED: Linear did not create the issue.',
  ],
])('%o %s takes no failure for a success: %#', async (Adapter, operation, input, answer, failure) => {
  expect((await call(Adapter, operation, input, answer)).outcome).toContain(failure)
})

// What matters is whether the message may have been posted before the failure, since sending it
// again would then post it twice. An archived channel or a 429 rules that out. A server error, an
// unusable answer or Slack's own fatal_error does not.
test.each([
  [raw(500, '{}'), true],
  [raw(502, '<html>'), true],
  [endless, true],
  [{ ok: false, error: 'fatal_error' }, true],
  [{ ok: false, error: 'is_archived' }, false],
  [raw(429, '{}'), false],
])('a post that fails is doubted unless Slack refused it: %#', async (answer, isDoubted) => {
  const { outcome } = await call(Slack, 'messages.send', { channel: 'C1', text: 'Hi' }, answer)
  // Needed before the next check: a call that succeeded would lack the warning as well, and would
  // pass the rows that expect none.
  expect(outcome).toMatch(/^SLACK_/)
  // The warning stands on a line of its own after the error.
  expect(String(outcome).includes('\nIt may have taken effect all the same')).toBe(isDoubted)
})
