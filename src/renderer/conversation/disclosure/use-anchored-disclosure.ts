import { type RefObject, useLayoutEffect, useRef } from 'react'
import { scrollParent } from './scroll-parent.ts'

/** A little longer than the transition of a disclosure's body. */
const ANCHOR_MS = 260

/** Keeps the row that gets this ref at its place on screen while its body opens or closes. */
export function useAnchoredDisclosure(open: boolean): RefObject<HTMLDivElement | null> {
  const ref = useRef<HTMLDivElement>(null)
  const settledAs = useRef(open)

  useLayoutEffect(() => {
    if (settledAs.current === open) return
    settledAs.current = open
    const row = ref.current
    const scroller = row && scrollParent(row)
    if (!row || !scroller) return

    const end = performance.now() + ANCHOR_MS
    let top = row.getBoundingClientRect().top
    let frame = requestAnimationFrame(function hold() {
      scroller.scrollTop += row.getBoundingClientRect().top - top
      top = row.getBoundingClientRect().top
      if (performance.now() < end) frame = requestAnimationFrame(hold)
    })
    return () => cancelAnimationFrame(frame)
  }, [open])

  return ref
}
