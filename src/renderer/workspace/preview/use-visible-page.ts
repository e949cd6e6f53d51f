import { type RefObject, useEffect } from 'react'
import type { PagePreview } from '../../../shared/files.ts'

/** Only the middle tenth of the scroller counts, so that a page is current while it is being read. */
const READING_BAND = '-45% 0px'

/** Reports the first of the `data-page` figures that touch the middle of the scroller. */
export function useVisiblePage(
  scroller: RefObject<HTMLElement | null>,
  pages: readonly PagePreview[],
  onVisiblePage: (page: number) => void,
): void {
  useEffect(() => {
    const root = scroller.current
    if (!root || pages.length === 0) return
    const inBand = new Set<number>()
    const observer = new IntersectionObserver(
      entries => {
        for (const { target, isIntersecting } of entries) {
          const page = Number(target.getAttribute('data-page'))
          if (isIntersecting) inBand.add(page)
          else inBand.delete(page)
        }
        if (inBand.size > 0) onVisiblePage(Math.min(...inBand))
      },
      { root, rootMargin: READING_BAND },
    )
    for (const figure of root.querySelectorAll('[data-page]')) observer.observe(figure)
    return () => observer.disconnect()
  }, [scroller, pages, onVisiblePage])
}
