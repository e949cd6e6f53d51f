/*
 * A form that saves one new fact. The draft lives here, while the mutation belongs to the section,
 * which also shows its error.
 */
import { useId, useState } from 'react'
import { BRAND } from '../../../shared/brand.ts'
import { BusyButton } from '../../foundation/kit/buttons/busy-button.tsx'
import { Textarea } from '../../foundation/kit/fields/textarea.tsx'
import { Card, CardHeader } from '../../foundation/kit/sections/card.tsx'
import type { Memories } from './use-memories.ts'

/**
 * Applies to the draft as typed, spaces included, so the trimmed fact can only be shorter.
 */
const MAX_FACT_LENGTH = 2000

export function TeachCard({ remember }: Pick<Memories, 'remember'>) {
  // Links the card's description to the text field for screen readers.
  const descriptionId = useId()
  const [draft, setDraft] = useState('')
  // A draft of spaces alone becomes empty, which disables the button and stops the submit handler
  // as well.
  const summary = draft.trim()
  return (
    <Card>
      <CardHeader
        title={`Teach ${BRAND.name}`}
        description="Add one useful preference or fact. You can remove it below whenever you like."
        descriptionId={descriptionId}
      >
        <form
          className="flex flex-col items-end gap-3"
          onSubmit={event => {
            // Without this the browser would submit the form itself and reload the page.
            event.preventDefault()
            // The draft is cleared only on success, after the lists have been refreshed. A failed
            // save keeps the text for another try.
            if (summary) remember.mutate(summary, { onSuccess: () => setDraft('') })
          }}
        >
          <Textarea
            aria-label={`What should ${BRAND.name} remember?`}
            aria-describedby={descriptionId}
            placeholder="For example: I prefer short summaries with clear next steps."
            minRows={2}
            maxRows={5}
            maxLength={MAX_FACT_LENGTH}
            value={draft}
            onChange={event => setDraft(event.target.value)}
          />
          <BusyButton
            type="submit"
            size="sm"
            disabled={!summary}
            busy={remember.isPending}
            busyLabel="Saving…"
          >
            Remember
          </BusyButton>
        </form>
      </CardHeader>
    </Card>
  )
}
