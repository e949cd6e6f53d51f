import { useState } from 'react'
import { cn } from '../cn.ts'

const CYCLE_S = 1.6
const TRAIL_S = 0.13

/** The working indicator. Its phase comes from the clock, so all on the page bounce in step. */
export function AnimatedDots({ className, dotClassName }: { className?: string; dotClassName?: string }) {
  const [phase] = useState(() => (Date.now() / 1000) % CYCLE_S)
  return (
    <span
      aria-hidden
      data-slot="animated-dots"
      className={cn('inline-flex shrink-0 items-center gap-1', className)}
    >
      {[0, 1, 2].map(dot => (
        <span
          key={dot}
          className={cn('size-1.5 rounded-full bg-current motion-safe:animate-dot', dotClassName)}
          style={{ animationDelay: `${-((phase - TRAIL_S * dot + CYCLE_S) % CYCLE_S)}s` }}
        />
      ))}
    </span>
  )
}
