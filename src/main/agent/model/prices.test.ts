import { expect, test } from 'vitest'
import { EMPTY_USAGE } from '../../../shared/usage.ts'
import { estimateMicroUsd, formatMicroUsd, reserveMicroUsd } from './prices.ts'

test('each part of a cost is rounded up, and cache writes of unknown lifetime are the dear ones', () => {
  const usage = {
    inputTokens: 1000,
    outputTokens: 500,
    cacheReadInputTokens: 20_000,
    cacheCreationInputTokens: 3000,
    cacheCreation5mInputTokens: 2000,
  }
  expect(estimateMicroUsd('claude-opus-5', usage)).toBe(50_000)
  expect(estimateMicroUsd('a model of tomorrow', usage)).toBe(50_000)
  expect(estimateMicroUsd('claude-haiku-4-5', { ...EMPTY_USAGE, cacheReadInputTokens: 1 })).toBe(1)
  // Fewer writes in all than in their parts are no credit.
  const odd = { ...EMPTY_USAGE, cacheCreationInputTokens: 1, cacheCreation1hInputTokens: 100 }
  expect(estimateMicroUsd('claude-opus-5', odd)).toBe(1000)
})

test('a request reserves all its output and its input at the dearest rate', () => {
  const body = { model: 'claude-sonnet-5', max_tokens: 32_000, text: '' }
  body.text = `é${'e'.repeat(2999 - JSON.stringify(body).length)}`
  expect(reserveMicroUsd(body)).toBe(480_000 + 6006)
})

test.each([
  [0, '$0.00'],
  [5000, '$0.0050'],
  [10_000, '$0.01'],
  [1_234_567, '$1.23'],
])('%i micro-dollars read %s', (microUsd, text) => expect(formatMicroUsd(microUsd)).toBe(text))
