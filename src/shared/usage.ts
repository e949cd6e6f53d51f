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
