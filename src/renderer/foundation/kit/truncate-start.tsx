import type { ReactNode } from 'react'
import { cn } from './cn.ts'

/** One line that is cut at its start: the end of a path tells the file, and the end of a host tells whose site it is. */
export function TruncateStart({ className, children }: { className?: string; children: ReactNode }) {
  return (
    <span dir="rtl" className={cn('truncate', className)}>
      <bdi dir="ltr">{children}</bdi>
    </span>
  )
}
