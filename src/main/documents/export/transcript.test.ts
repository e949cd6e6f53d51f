import { expect, test } from 'vitest'
import type { ThreadItem } from '../../../shared/daemon/thread-items.ts'
import { conversationMarkdown } from './transcript.ts'

test('what the agent said on the way is left out, but not an answer that the person added to', () => {
  const item = { id: '', turnId: 'turn', createdAt: 0 }
  const asks = (text: string): ThreadItem => ({
    ...item,
    type: 'userMessage',
    parts: [{ v: 1, type: 'text', text }],
  })
  const says = (text: string, phase: 'commentary' | 'final'): ThreadItem => ({
    ...item,
    type: 'agentMessage',
    phase,
    text,
  })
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
