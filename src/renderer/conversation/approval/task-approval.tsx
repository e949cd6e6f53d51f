import { useState } from 'react'
import { usePendingApprovals } from '../../foundation/approvals/index.ts'
import { ApprovalCard } from './approval-card.tsx'

/** The one question of this task that is to be answered first: a live one, which holds the agent, before a held one. */
export function TaskApproval({ threadId, cwd }: { threadId?: string | null; cwd?: string }) {
  const waiting = usePendingApprovals(Boolean(threadId)).filter(approval => approval.threadId === threadId)
  const approval = waiting.find(({ held }) => !held) ?? waiting[0]

  const requestId = approval?.requestId
  const [shown, setShown] = useState({ requestId, replacesAnother: false })
  if (shown.requestId !== requestId) setShown({ requestId, replacesAnother: shown.requestId !== undefined })

  if (!approval) return null
  return (
    <ApprovalCard
      key={requestId}
      approval={approval}
      cwd={cwd}
      queued={waiting.length}
      replacesAnother={shown.replacesAnother}
    />
  )
}
