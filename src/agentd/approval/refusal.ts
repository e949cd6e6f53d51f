import type { AuthorizationResult } from '../contracts.ts'

/** The timeline item and the model's tool result for a call that was refused. */
export const refusalOf = ({ decision, reason, endCause }: AuthorizationResult) => ({
  item: { status: endCause ? 'interrupted' : 'failed', resultSummary: reason } as const,
  result: { success: false, text: reason, decision, ...(endCause && { endCause }) },
})
