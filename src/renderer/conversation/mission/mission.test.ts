/*
 * Pins the exact wording of mission budgets, time limits, checkpoints and receipts, with missions
 * and checkpoints built by the shared fixtures.
 */
import { expect, test } from 'vitest'
import { item, mission } from '../items.fixture.ts'
import { formatCheckpointSummary, formatMissionBudget, formatMissionTimeChoice } from './mission-text.ts'
import { formatUnresolved, receiptSentence } from './receipt.ts'

test.each([
  ['$0.40 of $5.00 · 3m of 30m', mission()],
  ['$0.40 · 3m', mission({ state: 'stopped' })],
  ['<1m of 30m', mission({ spendCapMicroUsd: null, activeMs: 30_000 })],
  ['', mission({ spendCapMicroUsd: null, activeTimeLimitMs: null })],
])('the budget reads %j', (text, snapshot) => {
  // The fixture's mission has used $0.40 of $5.00 and 3 of 30 minutes. Stopping it drops the
  // limits, and a null limit drops its fact, so two null limits leave an empty string.
  expect(formatMissionBudget(snapshot)).toBe(text)
})

test('a time limit is said in minutes, hours or both', () => {
  const words = [45, 60, 90, 120].map(minutes => formatMissionTimeChoice(minutes * 60_000))
  expect(words).toEqual(['45 minutes', '1 hour', '1h 30m', '2 hours'])
})

test('a checkpoint names only what it has', () => {
  const checkpoint = item('missionCheckpoint', {
    status: 'needs_user',
    accomplished: ['a', 'b'],
    remaining: [],
  })
  // The empty remaining list adds nothing, not even "0".
  expect(formatCheckpointSummary(checkpoint)).toBe('Checkpoint · Needs you · 2 done')
})

test.each([
  ['5s · 2 files', null, null, 0],
  ['4m 12s · $0.00 · 2 files', mission(), 0, 252_000],
  ['3m active · $0.40 · 2 files', mission({ state: 'completed' }), 9, 9],
  [
    'Stopped at the time limit · 30m active · $0.40 · 2 files',
    mission({ state: 'partial_time', activeMs: 1_800_000 }),
    9,
    9,
  ],
  ['Stopped hours after it began · 3m active · $0.40 · 2 files', mission({ state: 'partial_time' }), 9, 9],
  ['Stopped at the spend limit · 3m active · $0.40 · 2 files', mission({ state: 'partial_spend' }), 9, 9],
])('the receipt reads %j', (sentence, snapshot, cost, workedMs) => {
  // One file created and one edited make "2 files". The finished missions get 9 for both cost and
  // worked time, so a receipt that used these instead of the mission's own $0.40 and 3m would
  // fail.
  expect(
    receiptSentence({ durationMs: 5000, filesCreated: 1, filesEdited: 1 }, snapshot, cost, workedMs),
  ).toBe(sentence)
})

test.each([
  [[' '], undefined],
  [['a', ' ', ' b'], 'Unresolved: a, b'],
  [['a'.repeat(200), 'b'], `Unresolved: ${'a'.repeat(119)}… +1 more`],
  [['a'.repeat(117), 'b', 'c', 'd'], `Unresolved: ${'a'.repeat(117)}, b +2 more`],
])('unresolved work stays on a short line (%#)', (remaining, line) => {
  // The lines hold at most 120 characters of entries: 117, a comma, a space and "b" just fit, and
  // the other two are counted. A first entry of 200 is cut to 119 and an ellipsis. Blank entries
  // are neither shown nor counted.
  expect(formatUnresolved(remaining)).toBe(line)
})
