import { useId, useState } from 'react'
import type { ItemOf, ThreadItem } from '../../../shared/daemon/thread-items.ts'
import { DisclosureBody, DisclosureButton } from '../disclosure/disclosure.tsx'
import { ActiveTrace } from './active-trace.tsx'
import { LiveLine } from './live-line.tsx'
import { liveLabel } from './live-status.ts'
import { StepContent, type StepContext } from './step-row.tsx'
import { useFoldAtEnd } from './use-fold-at-end.ts'
import { finishedLine, mergeProcessEntries, thinkingLabel } from './work-steps.ts'

interface TurnActivityProps extends StepContext {
  isRunning: boolean
  liveStatus?: string
  isUsingBrowser: boolean
  steps: readonly ThreadItem[]
  reasoning: readonly ItemOf<'reasoning'>[]
  thinkingMs?: number
  durationMs?: number
  endedEarly?: 'failed' | 'interrupted'
}

/**
 * One line for what a turn does, and later for all that it did, which opens onto its steps. They are in sight while the
 * turn runs. When it ends they fold, unless that would move the answer below them, which is being read.
 */
export function TurnActivity(props: TurnActivityProps) {
  const { isRunning, liveStatus, steps, reasoning, thinkingMs } = props
  const context = { cwd: props.cwd, isAnswered: props.isAnswered }
  const id = useId()
  const [isUnfolded, setIsUnfolded] = useState(isRunning)
  // The content changes only while it is folded: a running turn shows its steps alone, a finished one its thoughts too.
  const [showsThoughts, setShowsThoughts] = useState(!isRunning)
  const open = isUnfolded && (showsThoughts || steps.length > 0)
  function toggle() {
    if (!open) setShowsThoughts(!isRunning)
    setIsUnfolded(!open)
  }

  const box = useFoldAtEnd(isRunning, () => setIsUnfolded(false))

  const entries = mergeProcessEntries(reasoning, steps)
  const [lead, rest] = finishedLine({ ...props, hasThoughts: entries.length > steps.length })

  const line = isRunning ? (
    <LiveLine {...props} label={liveLabel(liveStatus, reasoning)} />
  ) : (
    <span className="flex h-5 min-w-0 gap-2 text-muted-foreground text-ui">
      <span className={rest ? 'shrink-0 font-medium' : 'truncate font-medium'}>{lead}</span>{' '}
      {rest && <span className="truncate">{rest}</span>}
    </span>
  )
  // Where a receipt tells how long it took, there is nothing left to say.
  if ((isRunning ? steps : entries).length === 0) return isRunning || props.durationMs ? line : null

  return (
    <>
      <DisclosureButton open={open} aria-controls={id} onClick={toggle}>
        {line}
      </DisclosureButton>
      <div ref={box} data-steps className="flow-root">
        <DisclosureBody id={id} open={open} followsEnd={isRunning}>
          {showsThoughts ? (
            <StepsAndThoughts entries={entries} thinkingMs={thinkingMs} {...context} />
          ) : (
            <ActiveTrace steps={steps} {...context} />
          )}
        </DisclosureBody>
      </div>
    </>
  )
}

function StepsAndThoughts({
  entries,
  thinkingMs,
  ...context
}: { entries: readonly ThreadItem[]; thinkingMs?: number } & StepContext) {
  const firstThought = entries.find(({ type }) => type === 'reasoning')
  const hasSteps = entries.some(({ type }) => type !== 'reasoning')
  return entries.map(entry =>
    entry.type === 'reasoning' ? (
      <div key={entry.id} className="py-1 text-muted-foreground text-ui">
        {hasSteps && entry === firstThought && (
          <div className="font-medium text-xs leading-5">{thinkingLabel(thinkingMs)}</div>
        )}
        <p className="wrap-anywhere select-text whitespace-pre-wrap">{entry.summary.trim()}</p>
      </div>
    ) : (
      <StepContent key={entry.id} item={entry} {...context} />
    ),
  )
}
