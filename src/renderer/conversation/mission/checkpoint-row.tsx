/*
 * Draws the quiet lines that mark a mission's progress in a conversation: one for a checkpoint,
 * and one for a turn that the system started. Both hand a label and an optional checkpoint to the
 * same ruled line, and differ in what leads it. That line unfolds into what is done and what
 * remains. A question for the person stands outside the fold, so it is visible even while the
 * lists are closed.
 */
import { MessageCircleQuestionMark } from 'lucide-react'
import type { ReactNode } from 'react'
import type { MissionCheckpoint } from '../../../shared/tasks/missions.ts'
import { COPY } from '../../foundation/copy/index.ts'
import { DisclosureBody, DisclosureButton, useDisclosure } from '../disclosure/disclosure.tsx'
import { useAnchoredDisclosure } from '../disclosure/use-anchored-disclosure.ts'
import { formatCheckpointSummary } from './mission-text.ts'

export function MissionCheckpointRow({
  checkpoint,
  summary,
  question,
}: {
  /**
   * Without a summary, the label is put together from this checkpoint's status and the lengths of
   * its lists.
   */
  checkpoint: MissionCheckpoint
  summary?: string
  /** What the mission waits to hear from the person. */
  question?: string
}) {
  return (
    <>
      <RuledLine
        lead={<CheckpointMark />}
        label={summary ?? formatCheckpointSummary(checkpoint)}
        checkpoint={checkpoint}
      />
      {question && (
        <div className="mt-3 flex gap-2.5 rounded-lg bg-warning/10 px-3.5 py-3">
          <MessageCircleQuestionMark className="mt-0.5 size-4 shrink-0 text-warning" />
          <p className="wrap-anywhere select-text whitespace-pre-wrap font-medium">{question}</p>
        </div>
      )}
    </>
  )
}

/** Stands in place of the person's message in a turn that the system started for them. */
export function SystemTurnLine({ label, checkpoint }: { label: string; checkpoint?: MissionCheckpoint }) {
  // A rule before the label and one after it share the free width equally, so the label stands in
  // the middle. A checkpoint's small mark leaves its label at the left.
  return <RuledLine lead={<Rule />} label={label} checkpoint={checkpoint} />
}

/** A quiet label with a rule behind it. It opens onto the checkpoint's lists, if there are any. */
function RuledLine({
  lead,
  label,
  checkpoint,
}: {
  lead: ReactNode
  label: string
  checkpoint?: MissionCheckpoint
}) {
  const { open, button, body } = useDisclosure()
  const row = useAnchoredDisclosure(open)
  // A missing checkpoint is treated as two empty lists. Then there is nothing to open, and the
  // label is plain text instead of a button.
  const { accomplished = [], remaining = [] } = checkpoint ?? {}
  const hasLists = accomplished.length + remaining.length > 0
  // Closed, the label is cut to one line and the tooltip holds the whole of it. Open, it wraps.
  const text = (
    <span title={label} className={open ? 'wrap-anywhere' : 'truncate'}>
      {label}
    </span>
  )

  return (
    <div>
      <div ref={row} className="flex items-center gap-2 text-muted-foreground text-ui">
        {lead}
        {hasLists ? <DisclosureButton {...button}>{text}</DisclosureButton> : text}
        <Rule />
      </div>
      {hasLists && (
        <DisclosureBody {...body} className="flex flex-col gap-3 py-1">
          <CheckpointList label={COPY.mission.checkpointDoneLabel} entries={accomplished} />
          <CheckpointList label={COPY.mission.checkpointRemainingLabel} entries={remaining} />
        </DisclosureBody>
      )}
    </div>
  )
}

/**
 * Returns nothing for an empty list, so a checkpoint with work done and none remaining doesn't
 * show a bare heading.
 */
function CheckpointList({ label, entries }: { label: string; entries: string[] }) {
  if (entries.length === 0) return null
  return (
    <div className="flex flex-col gap-1 text-ui">
      <div className="font-medium text-2xs text-muted-foreground uppercase tracking-wide">{label}</div>
      {entries.map((entry, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: entries can repeat, and the list never changes.
        <p key={index} className="wrap-anywhere select-text whitespace-pre-wrap">
          {entry}
        </p>
      ))}
    </div>
  )
}

/**
 * Grows into the free width but keeps a minimum, so a long label can't squeeze it away.
 */
const Rule = () => <span aria-hidden className="h-px min-w-6 flex-1 bg-border" />
/**
 * A small square turned by 45 degrees into a diamond, in the colour of the text around it.
 */
const CheckpointMark = () => <span aria-hidden className="size-1.5 shrink-0 rotate-45 bg-current" />
