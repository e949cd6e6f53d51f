import type { ComponentProps, ReactNode } from 'react'
import { keepInView } from '../../foundation/keep-in-view.ts'
import { moveSegmentFocus, Segment } from '../../foundation/kit/choices/segment.tsx'
import { cn } from '../../foundation/kit/cn.ts'

/** A second row of tabs under the panel's own. It has no track, so that the two do not compete. */
export function SubTabs({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div
      role="tablist"
      aria-label={label}
      onKeyDown={moveSegmentFocus}
      className="flex shrink-0 scroll-px-10 overflow-x-auto px-2.5 pt-1 pb-2"
    >
      {children}
    </div>
  )
}

export function SubTab({ className, ...props }: ComponentProps<typeof Segment>) {
  return (
    <Segment
      {...props}
      ref={props.active ? keepInView : undefined}
      className={cn('shadow-none aria-selected:bg-muted', className)}
    />
  )
}
