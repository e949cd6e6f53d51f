import type { AuthorizationResult } from '../contracts.ts'

/** How a call ends that may not run: on the timeline, and for the model. */
export const refusalOf = ({ reason, endCause }: AuthorizationResult) => ({
  item: { status: endCause ? 'interrupted' : 'failed', resultSummary: reason } as const,
  result: { success: false, text: reason, ...(endCause && { endCause }) },
})
