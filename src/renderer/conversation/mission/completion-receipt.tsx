/*
 * Closes a finished task with one line of facts, a way to its results and an offer to save the
 * task so that it runs again. The receipt decides whether there is anything to show and gets its
 * wording from the receipt helpers. The save control owns the request: a choice in its popover
 * starts it, success replaces the control with a confirmation, and failure raises a toast and
 * leaves the choices in place for another try.
 */
import { useMutation, useQueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import type { MissionSnapshot } from '../../../shared/tasks/missions.ts'
import { COPY } from '../../foundation/copy/index.ts'
import { Button, type ButtonProps } from '../../foundation/kit/buttons/button.tsx'
import { toast } from '../../foundation/kit/feedback/toaster.tsx'
import {
  Popover,
  PopoverContent,
  PopoverTitle,
  PopoverTrigger,
} from '../../foundation/kit/popups/popover.tsx'
import { mutatePath } from '../../foundation/link/index.ts'
import { returnToMessageField } from '../../foundation/message-field.ts'
import { isMissionFinished } from './mission-text.ts'
import { formatUnresolved, hasReceiptToShow, type ReceiptFacts, receiptSentence } from './receipt.ts'

const NINE_O_CLOCK = { scheduleHour: 9, scheduleMinute: 0 }
const MONDAY = 1

/**
 * Each entry is sent as it stands with the save request, so its keys must be those that the
 * request takes. The `as const` keeps the schedules as literal types, by which the labels and
 * confirmations are looked up.
 */
const SCHEDULE_CHOICES = [
  { schedule: 'manual' },
  { schedule: 'daily', ...NINE_O_CLOCK },
  { schedule: 'weekdays', ...NINE_O_CLOCK },
  { schedule: 'weekly', ...NINE_O_CLOCK, scheduleWeekday: MONDAY },
] as const

interface Task {
  conversationId: string
  title?: string
}

interface CompletionReceiptProps extends Task {
  facts: ReceiptFacts
  mission: MissionSnapshot | null
  costMicroUsd: number | null
  threadWorkedMs?: number
  onOpenResults?: () => void
}

/** The one line that closes a finished task. */
export function CompletionReceipt(props: CompletionReceiptProps) {
  const { facts, mission, costMicroUsd, threadWorkedMs, onOpenResults, conversationId, title } = props
  if (!hasReceiptToShow(facts, mission)) return null
  // Work that remains is mentioned only once the mission has finished. Without a mission this is
  // false, and without a checkpoint an empty list is formatted.
  const unresolved = isMissionFinished(mission) && formatUnresolved(mission?.lastCheckpoint?.remaining ?? [])

  return (
    <section
      aria-label={COPY.receipt.label}
      className="flex flex-wrap items-center gap-x-3 gap-y-1 text-muted-foreground text-ui"
    >
      <span className="tabular-nums">{receiptSentence(facts, mission, costMicroUsd, threadWorkedMs)}</span>
      {onOpenResults && <LinkButton onClick={() => onOpenResults()}>{COPY.receipt.openResults}</LinkButton>}
      <SaveControl conversationId={conversationId} title={title} />
      {unresolved && <p className="wrap-anywhere w-full select-text">{unresolved}</p>}
    </section>
  )
}

/** Its choices open above the line. In the line, which then may wrap, one of them would come to lie under the pointer. */
function SaveControl({ conversationId, title }: Task) {
  const cache = useQueryClient()
  const save = useMutation({
    // An empty or missing title is left out of the request altogether, instead of being sent as a
    // blank.
    mutationFn: (choice: (typeof SCHEDULE_CHOICES)[number]) =>
      mutatePath('savedTasks.save', { conversationId, ...(title && { title }), ...choice }),
    // The refetch is deliberately not returned. The mutation would wait for a returned promise,
    // and the confirmation would be held up until the list had loaded.
    onSuccess: () => void cache.invalidateQueries({ queryKey: ['savedTasks.list'] }),
    onError: ({ message }) => toast.error(COPY.receipt.saveFailed, { description: message }),
  })

  // Runs after the render that removes the popover and its trigger. Without it the keyboard focus
  // would be left on nothing useful.
  useEffect(() => {
    // The button that opened the choices has gone.
    if (save.isSuccess) returnToMessageField()
  }, [save.isSuccess])

  // The variables are those of the choice that succeeded, so the confirmation names the schedule
  // that was saved. From here on this control offers no second save.
  if (save.isSuccess) return <span role="status">{COPY.receipt.saved[save.variables.schedule]}</span>
  return (
    <Popover>
      <PopoverTrigger render={<LinkButton />}>{COPY.receipt.saveToRunAgain}</PopoverTrigger>
      <PopoverContent side="top" className="w-fit px-3 py-2">
        <fieldset
          aria-label={COPY.receipt.runAgainGroupLabel}
          disabled={save.isPending}
          className="flex items-center gap-3"
        >
          <PopoverTitle className="font-normal text-muted-foreground text-ui">
            {COPY.receipt.runAgainLabel}
          </PopoverTitle>
          {SCHEDULE_CHOICES.map(choice => (
            <LinkButton key={choice.schedule} onClick={() => save.mutate(choice)}>
              {COPY.receipt.schedules[choice.schedule]}
            </LinkButton>
          ))}
        </fieldset>
      </PopoverContent>
    </Popover>
  )
}

/**
 * The caller's props come last, so they reach the button and win over the defaults. A className
 * passed in would replace this one, not add to it.
 */
function LinkButton(props: ButtonProps) {
  return <Button variant="link" className="h-5 rounded-xs px-0 text-ui" {...props} />
}
