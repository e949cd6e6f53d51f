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
