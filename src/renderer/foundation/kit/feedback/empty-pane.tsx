/*
 * Lays out an icon, a title and a detail in a centred column, with a hint and an action below them
 * only when they are given.
 */
import type { ComponentType, ReactNode } from 'react'
import { cn } from '../cn.ts'

interface EmptyPaneProps {
  /**
   * A component and not an element, so that the pane can set its size and colour through
   * `className`.
   */
  icon: ComponentType<{ className?: string }>
  title: string
  /**
   * Lands inside a `<p>`, so it must be inline content; `action` gets a `<div>` and may hold
   * blocks.
   */
  detail: ReactNode
  hint?: ReactNode
  action?: ReactNode
  className?: string
}

/** Stands in the middle of a pane that has nothing to show. A failure is an `ErrorBanner` instead. */
export function EmptyPane({ icon: Icon, title, detail, hint, action, className }: EmptyPaneProps) {
  return (
    <div data-slot="empty-pane" className={cn('grid min-h-40 flex-1 place-items-center p-6', className)}>
      <div className="wrap-anywhere flex max-w-80 flex-col items-center text-pretty text-center">
        <Icon className="mb-3 size-6 text-muted-foreground" />
        <p className="font-medium text-sm">{title}</p>
        <p className="mt-1 text-muted-foreground text-ui">{detail}</p>
        {hint && <p className="mt-2 text-muted-foreground text-xs">{hint}</p>}
        {action && <div className="mt-4">{action}</div>}
      </div>
    </div>
  )
}
