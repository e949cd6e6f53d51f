/*
 * Shows the line that says what the agent is doing, with its running time and a badge while it
 * uses the browser. Once there are steps, the same line becomes the button that folds them away.
 * The wording comes from liveLabel, which may put the newest thought in place of the given label.
 */
import { Globe } from 'lucide-react'
import type { ItemOf } from '../../../shared/daemon/thread-items.ts'
import { formatElapsed } from '../../foundation/format/index.ts'
import { AnimatedDots } from '../../foundation/kit/feedback/animated-dots.tsx'
import { badgeVariants } from '../../foundation/kit/feedback/badge.ts'
import { ActiveTrace } from './active-trace.tsx'
import { DisclosureBody, DisclosureButton, useDisclosure } from './disclosure.tsx'
import { liveLabel } from './live-status.ts'
import type { WorkSteps } from './work-steps.ts'

interface LiveActivityProps {
  label?: string
  /**
   * Zero or nothing hides the timer.
   */
  durationMs?: number
  isUsingBrowser?: boolean
  /**
   * Only the newest entry is used, and only while the label is missing or says "Thinking…".
   */
  reasoning: readonly ItemOf<'reasoning'>[]
  groups: WorkSteps
  cwd?: string
}

/** What the agent is doing now, above the steps that it has taken. */
export function LiveActivity({
  label,
  durationMs = 0,
  isUsingBrowser,
  reasoning,
  groups,
  cwd,
}: LiveActivityProps) {
  const { button, body } = useDisclosure(true)
  // Built once, since it stands either alone or inside the button.
  const statusLine = (
    <span role="status" className="flex h-5 min-w-0 items-center gap-2 text-muted-foreground text-ui">
      <AnimatedDots className="text-primary" />
      <span className="shimmer truncate font-medium text-foreground">{liveLabel(label, reasoning)}</span>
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

  // Without steps there is nothing to unfold, so the line is not made a button.
  if (groups.length === 0) return statusLine
  return (
    <>
      <DisclosureButton {...button} className="w-full">
        {statusLine}
      </DisclosureButton>
      <DisclosureBody {...body} followsEnd>
        <ActiveTrace groups={groups} cwd={cwd} />
      </DisclosureBody>
    </>
  )
}
