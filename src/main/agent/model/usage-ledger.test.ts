/*
 * Follows one ledger through several requests to check when a cold cache is suspicious, how
 * spending adds up by thread and by turn, and what forgetting a thread erases.
 */
import { expect, test } from 'vitest'
import { EMPTY_USAGE } from '../../../shared/usage.ts'
import { UsageLedger } from './usage-ledger.ts'

test('a cache that stops working is noticed for each thread and model', () => {
  const ledger = new UsageLedger()
  const suspects = (threadId: string, model: string, cacheReadInputTokens = 0) =>
    ledger.record(threadId, 'turn', model, { ...EMPTY_USAGE, inputTokens: 1, cacheReadInputTokens }).cache
      .suspectedInvalidator
  expect(suspects('a', 'claude-opus-5')).toBe(false)
  expect(suspects('a', 'claude-haiku-4-5')).toBe(false)
  expect(suspects('b', 'claude-opus-5')).toBe(false)
  expect(suspects('a', 'claude-opus-5', 9)).toBe(false)
  expect(suspects('a', 'claude-opus-5')).toBe(true)
  // Three Opus inputs at 5, one Haiku input at 1, and 9 cached tokens at 0.5, rounded up from 4.5
  // to 5, make 21.
  expect(ledger.threadSpend('a')).toMatchObject({ requests: 4, usage: { inputTokens: 4 }, microUsd: 21 })
  expect(ledger.turnSpend('turn')).toMatchObject({ requests: 5, microUsd: 26 })

  ledger.forgetThread('a')
  // The thread's models are forgotten too, so this counts as a first use again.
  expect(suspects('a', 'claude-opus-5')).toBe(false)
  expect(ledger.threadSpend('a').requests).toBe(1)
})
