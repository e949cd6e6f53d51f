import { type RefCallback, useCallback, useState } from 'react'

/** More rows than the tallest usual window shows, so that the next ones are drawn before they are missed. */
const ROWS_AT_ONCE = 20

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
      { scrollMargin: '300px' },
    )
    observer.observe(row)
    return () => observer.disconnect()
  }, [])
  return { shown: items.slice(0, count), moreRef: count < items.length ? moreRef : undefined }
}
