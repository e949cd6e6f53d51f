/*
 * Converts the provider's usage report into the application's own token counts, with zero for
 * whatever cannot be used, so that sums and prices built on it need no checks of their own.
 */
import type { BetaUsage } from '@anthropic-ai/sdk/resources/beta'
import type { TokenUsage } from '../../../shared/usage.ts'

/** What the provider says it counted. Whatever is missing or no sensible count is none. */
export function toTokenUsage(reported: Partial<BetaUsage> | undefined): TokenUsage {
  const { cache_creation: written } = reported ?? {}
  return {
    inputTokens: count(reported?.input_tokens),
    outputTokens: count(reported?.output_tokens),
    cacheReadInputTokens: count(reported?.cache_read_input_tokens),
    cacheCreationInputTokens: count(reported?.cache_creation_input_tokens),
    cacheCreation5mInputTokens: count(written?.ephemeral_5m_input_tokens),
    cacheCreation1hInputTokens: count(written?.ephemeral_1h_input_tokens),
  }
}

/**
 * NaN fails the comparison and so becomes 0, as do null, negative numbers and numeric strings.
 */
const count = (value: unknown): number => (typeof value === 'number' && value > 0 ? value : 0)
