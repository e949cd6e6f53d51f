import { type UIEvent, useRef } from 'react'
import { prefersReducedMotion } from '../../foundation/reduced-motion.ts'

/** The page that reaches below this share of the scroller's height is the one being read. */
const READING_LINE = 0.45

const figuresIn = (scroller: HTMLElement) => [...scroller.querySelectorAll<HTMLElement>('[data-page]')]

/**
 * Tells which of a scroller's `data-page` figures is current: the one that was gone to, or else the one scrolled to.
 * Going to a page must count by itself, since slides are so low that a later one then lies on the reading line.
 */
export function useVisiblePage(onVisiblePage: (page: number) => void) {
  const ref = useRef<HTMLDivElement>(null)
  // Holds until the person scrolls. `scrollend` cannot end it: that of one move may come after the next has begun.
  const wentToPage = useRef(false)

  function goTo(page: number): void {
    const scroller = ref.current
    const figure = scroller && figuresIn(scroller)[page - 1]
    if (!figure) return
    onVisiblePage(page)
    wentToPage.current = true
    scroller.scrollTo({ top: figure.offsetTop, behavior: prefersReducedMotion() ? 'instant' : 'smooth' })
  }

  function onScroll({ currentTarget: scroller }: UIEvent<HTMLElement>): void {
    if (wentToPage.current) return
    const line = scroller.scrollTop && scroller.scrollTop + scroller.clientHeight * READING_LINE
    const index = figuresIn(scroller).findIndex(figure => figure.offsetTop + figure.offsetHeight > line)
    if (index >= 0) onVisiblePage(index + 1)
  }

  function followScrolling(): void {
    wentToPage.current = false
  }

  return {
    goTo,
    scroller: {
      ref,
      onScroll,
      onWheel: followScrolling,
      onPointerDown: followScrolling,
      onKeyDownCapture: followScrolling,
    },
  }
}
