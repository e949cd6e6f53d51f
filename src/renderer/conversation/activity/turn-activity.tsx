import { useId, useState } from 'react'
import type { ItemOf, ThreadItem } from '../../../shared/daemon/thread-items.ts'
import { ActiveTrace } from './active-trace.tsx'
import { DisclosureBody, DisclosureButton } from './disclosure.tsx'
import { LiveLine } from './live-line.tsx'
import { liveLabel } from './live-status.ts'
import { StepContent, type StepContext } from './step-row.tsx'
import { finishedLine, mergeProcessEntries, thinkingLabel } from './work-steps.ts'

interface TurnActivityProps extends StepContext {
  isRunning: boolean
  liveStatus?: string
  isUsingBrowser: boolean
  steps: readonly ThreadItem[]
  reasoning: readonly ItemOf<'reasoning'>[]
  thinkingMs?: number
  durationMs?: number
  endedEarly: boolean
}

/**
 * One line for what a turn does, and later for all that it did, which opens onto its steps. While the turn runs they
 * are in sight, and its end leaves them as they are: to fold them would move the answer below while it is being read.
 */
export function TurnActivity(props: TurnActivityProps) {
  const { isRunning, liveStatus, steps, reasoning, thinkingMs } = props
  const context = { cwd: props.cwd, isAnswered: props.isAnswered }
  const id = useId()
  const [shown, setShown] = useState<'steps' | 'steps and thoughts' | 'nothing'>(
    isRunning ? 'steps' : 'nothing',
  )
  const open = shown === 'steps' ? steps.length > 0 : shown !== 'nothing'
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
  if ((isRunning ? steps : entries).length === 0) return line

  const opened = isRunning ? 'steps' : 'steps and thoughts'
  return (
    <>
      <DisclosureButton open={open} aria-controls={id} onClick={() => setShown(open ? 'nothing' : opened)}>
        {line}
      </DisclosureButton>
      <DisclosureBody id={id} open={open} followsEnd={isRunning}>
        {isRunning || shown === 'steps' ? (
          <ActiveTrace steps={steps} {...context} />
        ) : (
          <StepsAndThoughts entries={entries} thinkingMs={thinkingMs} {...context} />
        )}
      </DisclosureBody>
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
