import { expect, test } from 'vitest'
import { inputFieldsOf } from './input-fields.ts'

const token = (text: string) => ({ text, escaped: false })

test('a mail shows first who gets it and what it is about, whatever order the agent gave', () => {
  const mail = { body: 'Long', threadId: 't', subject: 'Offer', to: ['eve@example.org', 'bob@example.org'] }
  const fields = inputFieldsOf({
    kind: 'connector',
    connector: token('gmail'),
    operation: token('messages.send'),
    allowTaskGrant: false,
    inputSummary: token(JSON.stringify(mail)),
  })
  expect(fields.map(({ label, text }) => `${label}: ${text}`)).toEqual([
    'To: eve@example.org, bob@example.org',
    'Subject: Offer',
    'Body: Long',
    'Thread id: t',
  ])
})

test.each([
  ['button — Delete account\nExact action: {"kind":"click"}', ['button — Delete account']],
  ['input — City\nExact action: {"kind":"fill","value":"a\\nb"}', ['input — City', 'a\nb']],
  ['input — City\nExact action: {"kind":"fill","value":"a\\n \\n\\n\\nb"}', ['input — City', 'a\n\nb']],
  ['form\nExact action: {"kind":"press","key":"Enter","modifiers":["shift"]}', ['form', 'shift + Enter']],
])('the browser’s %j shows %j', (summary, texts) => {
  const browser = { action: token('click'), origin: token(''), tabId: token('') }
  const fields = inputFieldsOf({ kind: 'browser', ...browser, inputSummary: token(summary) })
  expect(fields.map(({ text }) => text)).toEqual(texts)
})
