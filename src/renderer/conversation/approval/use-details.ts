import type { PresentedApproval } from '../../../shared/tasks/approvals.ts'
import { useDisclosure } from '../disclosure/disclosure.tsx'

/** The details of a card, which start open where the rest of it does not tell enough. `cwd` is the task's folder. */
export function useDetails({ action, destructive }: PresentedApproval, cwd: string | undefined) {
  const runsLater = action.kind === 'fileChange' && action.deferredExecutionPaths.length > 0
  const runsElsewhere = action.kind === 'command' && action.cwd.text !== cwd
  return useDisclosure(
    destructive || runsLater || runsElsewhere || action.kind === 'connector' || action.kind === 'browser',
  )
}
