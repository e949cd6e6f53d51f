/*
 * Lists the steps of a turn, cut to the newest eight until the reader asks for the rest. The
 * button above the list toggles the one piece of state.
 */
import { useState } from 'react'
import type { ThreadItem } from '../../../shared/daemon/thread-items.ts'
import { formatCount } from '../../foundation/format/index.ts'
import { DisclosureButton } from '../disclosure/disclosure.tsx'
import { StepContent, type StepContext } from './step-row.tsx'

const TRACE_VISIBLE_STEPS = 8

/** The steps of a running turn, folded to the newest. */
export function ActiveTrace({ steps, ...context }: { steps: readonly ThreadItem[] } & StepContext) {
  const [showsAll, setShowsAll] = useState(false)
  // With 11 steps this is 3, which the button counts; with 8 or fewer it is zero or negative, so
  // there is no button.
  const earlier = steps.length - TRACE_VISIBLE_STEPS

  return (
    <>
      {earlier > 0 && (
        <DisclosureButton open={showsAll} className="h-7 text-xs" onClick={() => setShowsAll(!showsAll)}>
          {showsAll ? 'Show fewer steps' : `+${formatCount(earlier, 'earlier step')}`}
        </DisclosureButton>
      )}
      <div aria-live="polite" aria-relevant="additions text">
        {(showsAll ? steps : steps.slice(-TRACE_VISIBLE_STEPS)).map(item => (
          <StepContent key={item.id} item={item} active={item === steps.at(-1)} {...context} />
        ))}
      </div>
    </>
  )
}
