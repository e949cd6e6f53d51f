import { Globe } from 'lucide-react'
import { formatElapsed } from '../../foundation/format/index.ts'
import { AnimatedDots } from '../../foundation/kit/feedback/animated-dots.tsx'
import { badgeVariants } from '../../foundation/kit/feedback/badge.ts'

export interface LiveLineProps {
  label: string
  durationMs?: number
  isUsingBrowser: boolean
}

/** What the agent is doing now. */
export function LiveLine({ label, durationMs = 0, isUsingBrowser }: LiveLineProps) {
  return (
    // Not the role "status": its text would not count as the name of the button that this line may stand in.
    <span aria-live="polite" className="flex h-5 min-w-0 items-center gap-2 text-muted-foreground text-ui">
      <AnimatedDots className="text-primary" />
      <span className="shimmer truncate font-medium text-foreground">{label}</span>
      {/* A timer, so that a screen reader does not call out every second. */}
      {durationMs > 0 && (
        <span role="timer" className="shrink-0 tabular-nums">
          {formatElapsed(durationMs)}
        </span>
      )}
      {isUsingBrowser && (
        <span data-slot="badge" className={badgeVariants({ variant: 'blue' })}>
          <Globe />
          Using browser
        </span>
      )}
    </span>
  )
}
