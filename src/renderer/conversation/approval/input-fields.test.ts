/*
 * Checks what inputFieldsOf makes of the input of connector and browser actions. The first table
 * is about the order of the fields, the second about what is read out of a browser summary and how
 * blank lines in it are closed up.
 */
import { expect, test } from 'vitest'
import { inputFieldsOf } from './input-fields.ts'

const token = (text: string) => ({ text, escaped: false })

// Each input starts with its long text. Names that the order list lacks keep their given order
// behind the others, so in the first row "Body" stays before "Thread id".
test.each([
  [
    { body: 'Long', threadId: 't', subject: 'Offer', to: ['eve@example.org', 'bob@example.org'] },
    ['To: eve@example.org, bob@example.org', 'Subject: Offer', 'Body: Long', 'Thread id: t'],
  ],
  [
    { body: 'Long', title: 'Bug', repo: 'b', owner: 'a' },
    ['Owner: a', 'Repo: b', 'Title: Bug', 'Body: Long'],
  ],
  [
    { description: 'Long', start: 'Mon', title: 'Fair', calendarId: 'c' },
    ['Calendar id: c', 'Title: Fair', 'Start: Mon', 'Description: Long'],
  ],
  [
    { markdown: 'Long', title: 'Plan', parentPageId: 'p' },
    ['Parent page id: p', 'Title: Plan', 'Markdown: Long'],
  ],
  [{ content: 'Long', name: 'a.txt', parentId: 'f' }, ['Parent id: f', 'Name: a.txt', 'Content: Long']],
])(
  'who gets it and where it goes stands before a long text, whatever order the agent gave: %j',
  (input, shown) => {
    const fields = inputFieldsOf({
      kind: 'connector',
      connector: token('app'),
      operation: token('items.create'),
      allowTaskGrant: false,
      inputSummary: token(JSON.stringify(input)),
    })
    // Comparing the whole array checks the order as well as the labels and texts.
    expect(fields.map(({ label, text }) => `${label}: ${text}`)).toEqual(shown)
  },
)

// The doubled backslashes keep the JSON on one line, which the split at "Exact action" relies on;
// parsing then turns them into real line breaks. A click has neither value nor key and so yields
// the element alone.
test.each([
  ['button — Delete account\nExact action: {"kind":"click"}', ['button — Delete account']],
  ['input — City\nExact action: {"kind":"fill","value":"a\\nb"}', ['input — City', 'a\nb']],
  ['input — City\nExact action: {"kind":"fill","value":"a\\n \\n\\n\\nb"}', ['input — City', 'a\n\nb']],
  ['form\nExact action: {"kind":"press","key":"Enter","modifiers":["shift"]}', ['form', 'shift + Enter']],
])('the browser’s %j shows %j', (summary, texts) => {
  const browser = { action: token('click'), origin: token(''), tabId: token(''), allowTaskGrant: true }
  const fields = inputFieldsOf({ kind: 'browser', ...browser, inputSummary: token(summary) })
  expect(fields.map(({ text }) => text)).toEqual(texts)
})
