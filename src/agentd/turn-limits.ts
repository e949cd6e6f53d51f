/** What bounds one turn of the agent loop. The model is told the same numbers. */
export const AGENT_LOOP_LIMITS = Object.freeze({
  providerIterations: 8,
  toolCalls: 16,
  toolOutputBytes: 1024 * 1024,
  /** Begins anew with each answer to an approval card. */
  durationMs: 10 * 60_000,
})

/** How often a turn may use the provider's own web tools. */
export const WEB_TOOL_LIMITS = Object.freeze({ searches: 5, fetches: 3 })
