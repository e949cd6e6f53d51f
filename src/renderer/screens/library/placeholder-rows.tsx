/*
 * Draws a card of two or three skeleton rows, announced to screen readers by its label.
 */
import { Skeleton } from '../../foundation/kit/feedback/skeleton.tsx'
import { Card } from '../../foundation/kit/sections/card.tsx'

/**
 * The widths double as React keys, so they must differ, and there must be as many as the largest
 * `count`.
 */
const TITLE_WIDTHS = ['w-56', 'w-40', 'w-48']

/** Stands where a card of rows is still loading. */
export function PlaceholderRows({ label, count }: { label: string; count: 2 | 3 }) {
  return (
    <Card role="status" aria-label={label}>
      {TITLE_WIDTHS.slice(0, count).map(width => (
        <div key={width} className="flex h-16 flex-col justify-center gap-2.5">
          <Skeleton className={width} />
          <Skeleton className="h-2.5 w-72" />
        </div>
      ))}
    </Card>
  )
}
