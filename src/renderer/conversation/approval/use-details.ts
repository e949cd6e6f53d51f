import { countDeletedFiles } from '../../../shared/patch-preview.ts'
import type { ParsedAction, PresentedApproval } from '../../../shared/tasks/approvals.ts'
import { useDisclosure } from '../disclosure/disclosure.tsx'

/** The details of a card, which start open where the rest of it does not tell enough. `cwd` is the task's folder. */
export const useDetails = ({ action, destructive }: PresentedApproval, cwd: string | undefined) =>
  useDisclosure(destructive || needsDetails(action, cwd))

function needsDetails(action: ParsedAction, cwd: string | undefined): boolean {
  switch (action.kind) {
    case 'command':
      return action.cwd.text !== cwd
    case 'fileChange':
      return action.deferredExecutionPaths.length > 0 || countDeletedFiles(action.patchPreview) > 0
    default:
      return true
  }
}
