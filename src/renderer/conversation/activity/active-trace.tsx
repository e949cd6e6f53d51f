import { useState } from 'react'
import { formatCount } from '../../foundation/format/index.ts'
import { DisclosureButton } from './disclosure.tsx'
import { StepContent } from './step-row.tsx'
import { growingCommentary, type WorkSteps } from './work-steps.ts'

const TRACE_VISIBLE_STEPS = 8

/** The steps of a running turn, folded to the newest. */
export function ActiveTrace({ groups, cwd }: { groups: WorkSteps; cwd?: string }) {
  const [showsAll, setShowsAll] = useState(false)
  const steps = groups.flat()
  const earlier = steps.length - TRACE_VISIBLE_STEPS
  const growing = growingCommentary(steps)

  return (
    <>
      {earlier > 0 && (
        <DisclosureButton open={showsAll} className="h-7 text-xs" onClick={() => setShowsAll(!showsAll)}>
          {showsAll ? 'Show fewer steps' : `+${formatCount(earlier, 'earlier step')}`}
        </DisclosureButton>
      )}
      <div aria-live="polite" aria-relevant="additions text">
        {(showsAll ? steps : steps.slice(-TRACE_VISIBLE_STEPS)).map(item => (
          <StepContent
            key={item.id}
            item={item}
            active={item === steps.at(-1)}
            isStreaming={item === growing}
            cwd={cwd}
          />
        ))}
      </div>
    </>
  )
}
