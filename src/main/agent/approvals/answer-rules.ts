import type { ApprovalResponse, PresentedApproval } from '../../../shared/tasks/approvals.ts'

/** What becomes of the person's answer to a card. */
export interface AnswerReceipt {
  accepted: boolean
  /** Why not. */
  reason: string | null
}

export const ACCEPTED: AnswerReceipt = { accepted: true, reason: null }
export const refused = (reason: string): AnswerReceipt => ({ accepted: false, reason })

const NO_GRANT_OFFERED =
  'This action cannot be trusted for a whole task, so nothing ran. Answer it on its own.'

/** Why this card cannot be allowed by this answer, if so. */
export function whyNotAllowed(
  { destructive, confirmationPhrase, grantOffer }: PresentedApproval,
  { decision, confirmationToken }: ApprovalResponse,
): string | undefined {
  if (destructive && confirmationToken !== confirmationPhrase) return 'the typed confirmation did not match'
  if (decision === 'allow_task' && !grantOffer) return NO_GRANT_OFFERED
  return undefined
}
