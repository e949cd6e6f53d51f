/*
 * Joins an answered question with the decision made on it and hands both to appendAudit as one
 * entry. recordedAs can replace the decision that is stored, while the actor is still worked out
 * from the real one.
 */
import type { ApprovalDecision } from '../../../shared/tasks/approvals.ts'
import { type AuditDecision, appendAudit, type DbHandle } from '../../db/index.ts'
import type { Question } from './approval-requests.ts'
import { describeAction } from './displayed-action.ts'

/** Writes one decision into the audit log. Whoever acts on a decision records it first. */
export function recordDecision(
  db: DbHandle,
  question: Question,
  { decision, source, reason }: ApprovalDecision,
  recordedAs: AuditDecision = decision,
): void {
  const { threadId, turnId, callId, rung, policyReason, fingerprint, action } = question
  // An allow_once counts as the user's whatever its source; another decision does when its source
  // is 'person'.
  appendAudit(db, {
    actor: decision === 'allow_once' || source === 'person' ? 'user' : 'system',
    kind: 'approval',
    rung,
    decision: recordedAs,
    threadId,
    turnId,
    subject: fingerprint,
    payload: { approvalKind: action.kind, callId, policyReason, reason, summary: describeAction(action) },
  })
}
