import { type RefCallback, useCallback, useState } from 'react'

/** Enough to fill a window of the usual size. */
const ROWS_AT_ONCE = 10

/**
 * The part of a long list that is worth drawing so far: hundreds of rows would hold up the screen's first paint.
 * Give `moreRef` to the last row; when that comes near the view, `shown` grows.
 */
export function useIncrementalList<T>(items: readonly T[]): { shown: T[]; moreRef?: RefCallback<Element> } {
  const [count, setCount] = useState(ROWS_AT_ONCE)
  const moreRef = useCallback((row: Element) => {
    const observer = new IntersectionObserver(
      entries => {
        if (entries.some(entry => entry.isIntersecting)) setCount(count => count + ROWS_AT_ONCE)
      },
      { scrollMargin: '600px' },
    )
    observer.observe(row)
    return () => observer.disconnect()
  }, [])
  return { shown: items.slice(0, count), moreRef: count < items.length ? moreRef : undefined }
}
