/*
 * Checks which user message is found for turns that have messages, for an empty list of turns, and
 * for a newest turn without any message.
 */
import { expect, test } from 'vitest'
import type { UserMessageItem } from '../../../shared/daemon/thread-items.ts'
import { lastUserMessage } from './last-turn.ts'

/**
 * The text doubles as the id, so the expected values can be read as texts.
 */
const message = (turnId: string, text: string): UserMessageItem => ({
  type: 'userMessage',
  id: text,
  turnId,
  createdAt: 0,
  parts: [{ v: 1, type: 'text', text }],
})

// Turn `b` holds both "second" and "steering", and the earlier one must win. Without turns, the
// last message leads to `b` as well. "just begun" matches no message.
test.each([
  [['a', 'b'], 'second'],
  [[], 'second'],
  [['a', 'b', 'just begun'], undefined],
])('with the turns %j the last message is %j', (turns, expected) => {
  const items = [message('a', 'first'), message('b', 'second'), message('b', 'steering')]
  expect(lastUserMessage({ items, turns: turns.map(id => ({ id })) })?.id).toBe(expected)
})
