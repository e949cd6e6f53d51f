import type { ComponentProps } from 'react'
import { ErrorBanner } from '../feedback/error-banner.tsx'

/** A banner between the cards of a long section. While its place is scrolled away, it waits at the nearer edge. */
export function StickyError(props: ComponentProps<typeof ErrorBanner>) {
  return (
    <div className="sticky top-3 bottom-4 z-10 rounded-lg bg-popover shadow-md">
      <ErrorBanner {...props} />
    </div>
  )
}
