/*
 * Shows what a turn did before its answer as one line that unfolds onto the thoughts and steps
 * behind it. Both are merged into a single list in time order, which fills the body. The line
 * itself is worded from the groups or, when there are none, from the thinking time.
 */
import type { ItemOf } from '../../../shared/daemon/thread-items.ts'
import { formatElapsed } from '../../foundation/format/index.ts'
import { DisclosureBody, DisclosureButton, useDisclosure } from './disclosure.tsx'
import { StepContent } from './step-row.tsx'
import { mergeProcessEntries, summarizeGroups, thinkingLabel, type WorkSteps } from './work-steps.ts'

interface ProcessDisclosureProps {
  groups: WorkSteps
  reasoning: readonly ItemOf<'reasoning'>[]
  thinkingMs?: number
  durationMs?: number
  endedEarly: boolean
  cwd?: string
}

/** One line for all that a turn did before its answer, which opens onto its thoughts and steps. */
export function ProcessDisclosure({
  groups,
  reasoning,
  thinkingMs,
  durationMs = 0,
  endedEarly,
  cwd,
}: ProcessDisclosureProps) {
  const { button, body } = useDisclosure()
  const entries = mergeProcessEntries(reasoning, groups)
  // The merge drops thoughts with a blank summary, so this can be empty although reasoning is not.
  // The return has to stay below useDisclosure, because React needs the same hooks on every
  // render.
  if (entries.length === 0) return null
  const hasWork = groups.length > 0
  const summary = hasWork ? summarizeGroups(groups, endedEarly) : thinkingLabel(thinkingMs)
  // First in time order, not in the order of the prop. It gets the thinking time as a heading only
  // beside work; without work the line above already says it.
  const firstThought = entries.find(({ type }) => type === 'reasoning')

  return (
    <>
      <DisclosureButton {...button}>
        {hasWork && durationMs > 0 ? (
          <>
            <span className="mr-1 shrink-0 font-medium">Worked for {formatElapsed(durationMs)}</span>{' '}
            <span className="truncate">{summary}</span>
          </>
        ) : (
          <span className="truncate font-medium">{summary}</span>
        )}
      </DisclosureButton>
      <DisclosureBody {...body}>
        {entries.map(entry =>
          entry.type === 'reasoning' ? (
            <div key={entry.id} className="py-1 text-muted-foreground text-ui">
              {hasWork && entry === firstThought && (
                <div className="font-medium text-xs leading-5">{thinkingLabel(thinkingMs)}</div>
              )}
              <p className="wrap-anywhere select-text whitespace-pre-wrap">{entry.summary.trim()}</p>
            </div>
          ) : (
            <StepContent key={entry.id} item={entry} cwd={cwd} />
          ),
        )}
      </DisclosureBody>
    </>
  )
}
