import type { ApprovalResponse } from '../../../shared/tasks/approvals.ts'
import { mutatePath } from '../link/index.ts'

/** Shown when an answer is refused without a reason, or when the card that would show it has gone. */
export const APPROVAL_REFUSED_FALLBACK = 'This approval is no longer valid. The action was not run.'

export function respondToApproval(
  requestId: string,
  fingerprint: string,
  decision: ApprovalResponse['decision'],
  confirmationToken?: string,
) {
  return mutatePath('approvals.respond', {
    requestId,
    fingerprint,
    decision,
    ...(confirmationToken && { confirmationToken }),
  })
}
