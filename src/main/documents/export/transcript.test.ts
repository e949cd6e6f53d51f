/*
 * Checks the Markdown that `conversationMarkdown` makes from hand-built timelines: which messages
 * survive, and under whose heading they and the files land.
 */
import { expect, test } from 'vitest'
import type { ThreadItem } from '../../../shared/daemon/thread-items.ts'
import type { ArtifactRef, TextOrigin } from '../../../shared/tasks/message-parts.ts'
import { conversationMarkdown } from './transcript.ts'

/**
 * Shared by the items below, so they belong to one turn unless a test overrides `turnId`.
 */
const item = { id: '', turnId: 'turn', createdAt: 0 }
const asks = (text: string, origin?: TextOrigin): ThreadItem => ({
  ...item,
  type: 'userMessage',
  parts: [{ v: 1, type: 'text', text, origin }],
})
const says = (text: string, phase: 'commentary' | 'final'): ThreadItem => ({
  ...item,
  type: 'agentMessage',
  phase,
  text,
})

test('what the agent said on the way is left out, but not an answer that the person added to', () => {
  const call: ThreadItem = {
    ...item,
    type: 'dynamicToolCall',
    tool: 'browser',
    status: 'completed',
    input: '',
  }
  const items = [
    asks('Report'),
    says('I look.', 'commentary'),
    call,
    says('All is well.', 'commentary'),
    asks('And rye?'),
    says('Rye too.', 'final'),
  ]
  expect(conversationMarkdown('Mill', 0, items).replace(/\s+/g, ' ')).toMatch(
    /## You Report ## \S+ All is well\. ## You And rye\? ## \S+ Rye too\. $/,
  )
})

test('each word and file stands under the name of who gave it, and notes to the agent are left out', () => {
  const file = (name: string) => ({ name }) as ArtifactRef
  const made = (name: string): ThreadItem => ({
    ...item,
    type: 'artifactCreated',
    callId: '',
    artifact: file(name),
    sourceReferences: [],
    status: 'completed',
    resultSummary: '',
  })
  // The approval note yields no paragraphs, so it gets no heading. "Sent." still opens a new one,
  // since it follows another answer and not a file.
  const items: ThreadItem[] = [
    { ...item, type: 'userMessage', parts: [{ v: 1, type: 'artifact', artifact: file('prices.csv') }] },
    made('offer.docx'),
    made('letter.docx'),
    says('Both are ready.', 'final'),
    asks('Your action was approved.', 'approval_approved'),
    { ...says('Sent.', 'final'), turnId: 'next' },
    made('receipt.pdf'),
    asks('Send me the offer.', 'task'),
  ]
  // The first two parts, title and date, are cut off; the date depends on locale and time zone.
  // The last part keeps the closing line feed.
  expect(conversationMarkdown('Mill', 0, items).split('\n\n').slice(2)).toEqual([
    ...['## You', '- File attached: prices.csv'],
    ...['## Orvo', '- File created: offer.docx', '- File created: letter.docx', 'Both are ready.'],
    ...['## Orvo', 'Sent.', '- File created: receipt.pdf'],
    ...['## Another task', 'Send me the offer.\n'],
  ])
})
