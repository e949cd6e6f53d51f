/** What a model step, a turn or a thread used. The optional counters read as 0 when absent. */
export interface TokenUsage {
  inputTokens: number
  outputTokens: number
  cacheReadInputTokens: number
  cacheCreationInputTokens: number
  cacheCreation5mInputTokens?: number
  cacheCreation1hInputTokens?: number
  webSearchRequests?: number
  webFetchRequests?: number
}

export const EMPTY_USAGE: Readonly<TokenUsage> = Object.freeze({
  inputTokens: 0,
  outputTokens: 0,
  cacheReadInputTokens: 0,
  cacheCreationInputTokens: 0,
})

export function addUsage(a: TokenUsage, b: TokenUsage): Required<TokenUsage> {
  const sum = (counter: keyof TokenUsage) => (a[counter] ?? 0) + (b[counter] ?? 0)
  return {
    inputTokens: sum('inputTokens'),
    outputTokens: sum('outputTokens'),
    cacheReadInputTokens: sum('cacheReadInputTokens'),
    cacheCreationInputTokens: sum('cacheCreationInputTokens'),
    cacheCreation5mInputTokens: sum('cacheCreation5mInputTokens'),
    cacheCreation1hInputTokens: sum('cacheCreation1hInputTokens'),
    webSearchRequests: sum('webSearchRequests'),
    webFetchRequests: sum('webFetchRequests'),
  }
}

/** The sum of many requests, and what they cost. */
export interface UsageTotals {
  microUsd: number
  inputTokens: number
  outputTokens: number
  cacheReadInputTokens: number
  cacheCreationInputTokens: number
  requests: number
}
export const NOTHING_USED: Readonly<UsageTotals> = Object.freeze({
  microUsd: 0,
  inputTokens: 0,
  outputTokens: 0,
  cacheReadInputTokens: 0,
  cacheCreationInputTokens: 0,
  requests: 0,
})

/** What all tasks used between two times. */
export interface UsageWindow {
  from: number
  to: number
  total: UsageTotals
  /** What the account's included allowance paid for. */
  included: UsageTotals
  ownKey: UsageTotals
  /** Per local day, as YYYY-MM-DD. */
  days: { day: string; microUsd: number; totalTokens: number }[]
  models: { model: string; microUsd: number; totalTokens: number; requests: number }[]
  /** When the first usage ever was recorded. */
  firstAt: number | null
}
