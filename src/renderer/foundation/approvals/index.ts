export { approvalCopy, taskGrantCopy } from './approval-copy.ts'
export { APPROVAL_REFUSED_FALLBACK, respondToApproval } from './respond-to-approval.ts'
export { usePendingApprovals } from './use-pending-approvals.ts'
