/*
 * Turns an item's status, with the exit code if it has one, into a small icon. outcomeOf settles
 * on one outcome: busy draws a spinner, and the others are keys of MARKS, so a new outcome needs
 * an entry there.
 */
import { Check, CircleAlert, CircleSlash } from 'lucide-react'
import type { ItemStatus } from '../../../shared/daemon/thread-items.ts'
import { cn } from '../../foundation/kit/cn.ts'
import { Spinner } from '../../foundation/kit/feedback/spinner.tsx'

const MARKS = {
  failed: { Icon: CircleAlert, label: 'Failed', tone: 'text-destructive' },
  stopped: { Icon: CircleSlash, label: 'Stopped', tone: 'text-muted-foreground' },
  done: { Icon: Check, label: 'Completed', tone: 'text-success' },
}

/**
 * A missing exit code counts as 0, which leaves the status to decide. The order matters: an
 * interrupted command with exit code 1 is failed, not stopped.
 */
function outcomeOf(status: ItemStatus, exitCode = 0) {
  if (status === 'running' || status === 'pending') return 'busy'
  // A command can run to its end and still have failed.
  if (status === 'failed' || exitCode !== 0) return 'failed'
  return status === 'interrupted' ? 'stopped' : 'done'
}

export function StatusMark({ status, exitCode }: { status: ItemStatus; exitCode?: number }) {
  const outcome = outcomeOf(status, exitCode)
  if (outcome === 'busy') return <Spinner aria-label={status} className="size-3.5 text-primary" />
  const { Icon, label, tone } = MARKS[outcome]
  return <Icon role="img" aria-label={label} className={cn('size-3.5', tone)} />
}
