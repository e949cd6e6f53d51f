import { expect, test } from 'vitest'
import { approvalCopy } from './approval-copy.ts'

const token = (text: string) => ({ text, escaped: false })

test.each([
  ['messages.send', 'Send'],
  ['Share', 'Send'],
  ['issues.addComment', 'Send'],
  ['events.create', 'Allow'],
  ['drafts.resend', 'Allow'],
])('the connector operation %s is confirmed with "%s"', (name, confirmLabel) => {
  const connector = { connector: token('app'), allowTaskGrant: false, inputSummary: token('') }
  const copy = approvalCopy({ action: { kind: 'connector', operation: token(name), ...connector } })
  expect(copy).toMatchObject({ title: `${name} in app`, confirmLabel })
})

test.each([
  ['example.org', 'Click on example.org'],
  ['unknown origin', 'Click on this page'],
  ['', 'Click on this page'],
])('a click at the origin "%s" reads "%s"', (origin, title) => {
  const click = { action: token('click'), tabId: token('1'), inputSummary: token('') }
  expect(approvalCopy({ action: { kind: 'browser', origin: token(origin), ...click } }).title).toBe(title)
})
