/*
 * Draws the counts of added and removed lines as a coloured pair, which its label turns into one
 * phrase, such as "3 lines added, 1 removed".
 */
import type { DiffStat } from '../../../shared/daemon/thread-items.ts'
import { cn } from '../../foundation/kit/cn.ts'

export function LineCounts({ added, removed, className }: DiffStat & { className?: string }) {
  return (
    <span
      role="img"
      aria-label={`${added} lines added, ${removed} removed`}
      className={cn('flex shrink-0 gap-1.5 font-mono text-2xs tabular-nums', className)}
    >
      <span className="text-success">+{added}</span>
      <span className="text-destructive">−{removed}</span>
    </span>
  )
}
