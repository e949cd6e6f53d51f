/*
 * Limits its children to a fixed height and offers a toggle when they are taller. A hook watches
 * the height of the content, and the component combines that with the person's choice.
 */
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import { cn } from '../../foundation/kit/cn.ts'

const COLLAPSED_MAX_HEIGHT = 240

/** Folds what is too long to read past, behind "Show more". */
export function CollapsibleBody({ children }: { children: ReactNode }) {
  const [content, overflows] = useOverflowing(COLLAPSED_MAX_HEIGHT)
  // Unset until the person has pressed the toggle: the first fold must not animate.
  const [expanded, setExpanded] = useState<boolean>()
  // An unset choice counts as folded, and the first press turns it into true. If the content
  // shrinks below the limit, the fold and the toggle both go.
  const isFolded = overflows && !expanded

  return (
    <>
      <div
        className={cn(
          expanded !== undefined && 'transition-[height] duration-200 [interpolate-size:allow-keywords]',
          overflows && 'overflow-y-clip',
          isFolded && 'mask-b-from-[calc(100%-48px)]',
        )}
        style={{ height: isFolded ? COLLAPSED_MAX_HEIGHT : 'auto' }}
      >
        <div ref={content}>{children}</div>
      </div>
      {overflows && (
        <button
          type="button"
          aria-expanded={!isFolded}
          className="mt-1 rounded-xs font-medium text-muted-foreground text-ui transition-colors hover:text-foreground"
          onClick={() => setExpanded(!expanded)}
        >
          {expanded ? 'Show less' : 'Show more'}
        </button>
      )}
    </>
  )
}

/**
 * Reports whether the element that holds the returned ref is taller than the limit, and keeps that
 * up to date as it resizes.
 */
function useOverflowing(limit: number) {
  const ref = useRef<HTMLDivElement>(null)
  const [overflows, setOverflows] = useState(false)
  useLayoutEffect(() => {
    const content = ref.current
    if (!content) return
    // Measures the inner element, whose height folding does not change, so the result cannot flip
    // back and forth. One pixel of tolerance applies: at a limit of 240, 241 still fits and 242
    // overflows.
    const measure = () => setOverflows(content.offsetHeight > limit + 1)
    // Runs within the layout effect, so a long body is folded before the browser first paints it.
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(content)
    return () => observer.disconnect()
  }, [limit])
  return [ref, overflows] as const
}
