import { expect, test } from 'vitest'
import { approvalCopy } from './approval-copy.ts'

const token = (text: string) => ({ text, escaped: false })

test.each([
  ['gmail', 'messages.send', 'Send messages in Gmail', 'Send'],
  ['linear', 'comments.create', 'Create comments in Linear', 'Send'],
  ['github', 'pulls.createDraft', 'Create draft pulls in GitHub', 'Allow'],
  ['macos-calendar', 'events.create', 'Create events in Calendar', 'Allow'],
  ['app', 'Share', 'Share in app', 'Send'],
  ['app', 'drafts.resend', 'Resend drafts in app', 'Allow'],
])('the card of %s for %s reads "%s", and is confirmed with "%s"', (id, name, title, confirmLabel) => {
  const action = {
    connector: token(id),
    operation: token(name),
    allowTaskGrant: false,
    inputSummary: token(''),
  }
  const copy = approvalCopy({ action: { kind: 'connector', ...action } })
  expect(copy).toMatchObject({ title, confirmLabel })
})

test.each([
  [
    '--- a.md\n@@\n-rye\n--- x (deleted) ⟨changed line⟩\n--- b.md (deleted)\n--- c.md (deleted)',
    'Deletes 2 files.',
  ],
  ['--- a.md\n@@\n-rye\n--- x (deleted) ⟨changed line⟩', null],
])('the card of the edit %j warns: %s', (patchPreview, caution) => {
  const edit = { paths: [], deferredExecutionPaths: [], diffStat: { added: 0, removed: 1 }, reversible: true }
  expect(approvalCopy({ action: { kind: 'fileChange', patchPreview, ...edit } }).caution).toBe(caution)
})

test.each([
  ['example.org', 'Click on example.org'],
  ['unknown origin', 'Click on this page'],
  ['', 'Click on this page'],
])('a click at the origin "%s" reads "%s"', (origin, title) => {
  const click = { action: token('click'), tabId: token('1'), allowTaskGrant: true, inputSummary: token('') }
  expect(approvalCopy({ action: { kind: 'browser', origin: token(origin), ...click } }).title).toBe(title)
})
