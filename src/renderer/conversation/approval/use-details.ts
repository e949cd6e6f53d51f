import { useLayoutEffect, useRef } from 'react'
import type { PresentedApproval } from '../../../shared/tasks/approvals.ts'
import { useDisclosure } from '../disclosure/disclosure.tsx'

/**
 * The details of a card, which start open where the rest of it does not tell enough. The element that gets `preview`
 * shows a command in one line. `cwd` is the task's folder.
 */
export function useDetails({ action, destructive }: PresentedApproval, cwd: string | undefined) {
  const runsLater = action.kind === 'fileChange' && action.deferredExecutionPaths.length > 0
  const details = useDisclosure(
    destructive || runsLater || action.kind === 'connector' || action.kind === 'browser',
  )
  const preview = useRef<HTMLDivElement>(null)
  // Nobody should allow a command of which they see only the beginning, or not that it runs in another folder.
  useLayoutEffect(() => {
    const line = preview.current
    if (action.kind !== 'command' || !line) return
    const isWhole = line.scrollWidth <= line.clientWidth && !action.command.text.includes('\n')
    if (!isWhole || action.cwd.text !== cwd) details.setOpen(true)
  }, [action, cwd, details.setOpen])
  return { ...details, preview }
}
