import type { ReactNode } from 'react'
import { EdgeFade } from './edge-fade.tsx'

/** The centred column in which a screen of cards stands. */
export const COLUMN = 'mx-auto w-full max-w-3xl px-6'

/** Keeps room for a scroll bar on both sides, so that the column stays put whether or not there is one. */
export const SCROLL_GUTTERS = '[scrollbar-gutter:stable_both-edges]'

interface SectionScaffoldProps {
  subtitle?: string
  /** At the right end of the subtitle's line. */
  actions?: ReactNode
  children: ReactNode
}

/** The scrolling body of a section: a line that introduces it, then its cards. */
export function SectionScaffold({ subtitle, actions, children }: SectionScaffoldProps) {
  return (
    <div className={`relative min-h-0 flex-1 scroll-py-6 overflow-y-auto ${SCROLL_GUTTERS}`}>
      <EdgeFade edge="top" className="z-10 h-3" />
      <div className={`${COLUMN} pb-10`}>
        {(subtitle || actions) && (
          <div className="mb-3 flex items-center gap-4">
            <p className="min-w-0 flex-1 text-muted-foreground text-ui">{subtitle}</p>
            {actions}
          </div>
        )}
        <div className="flex flex-col gap-6">{children}</div>
      </div>
    </div>
  )
}
