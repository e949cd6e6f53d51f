import { useEffect, useState } from 'react'
import type { PresentedApproval } from '../../../shared/tasks/approvals.ts'
import { followPath } from '../link/index.ts'

/** Every question that waits for the person, in all tasks. While it is off or reconnects, the last list stays. */
export function usePendingApprovals(enabled: boolean): readonly PresentedApproval[] {
  const [pending, setPending] = useState<readonly PresentedApproval[]>([])
  useEffect(() => {
    if (enabled) return followPath('approvals.pending', undefined, { next: setPending })
  }, [enabled])
  return pending
}
