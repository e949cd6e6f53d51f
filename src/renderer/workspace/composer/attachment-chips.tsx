/*
 * Draws the composer's attachments as a wrapping row of chips, each with a button to take it off.
 * It keeps no state: a press reports the artifact's id to the host, and the chip goes once the
 * host passes a list without it.
 */
import { Paperclip, X } from 'lucide-react'
import type { ArtifactRef } from '../../../shared/tasks/message-parts.ts'
import { Button } from '../../foundation/kit/buttons/button.tsx'
import { returnToMessageField } from '../../foundation/message-field.ts'

interface AttachmentChipsProps {
  attachments: readonly ArtifactRef[]
  onRemove: (artifactId: string) => void
}

export function AttachmentChips({ attachments, onRemove }: AttachmentChipsProps) {
  return (
    <ul aria-label="Attachments" className="flex max-h-28 flex-wrap gap-1.5 overflow-y-auto px-3 pt-3 pb-0.5">
      {attachments.map(({ id, name }) => (
        <li
          key={id}
          className="flex h-7 max-w-56 items-center gap-1.5 rounded-md bg-muted pr-0.5 pl-2 text-ui"
        >
          <Paperclip className="size-3.5 text-muted-foreground" />
          <span title={name} className="truncate">
            {name}
          </span>
          <Button
            variant="ghost"
            size="icon-xs"
            aria-label={`Remove ${name}`}
            className="text-muted-foreground"
            onClick={() => {
              // The pressed button goes away with its chip, so the focus has to move to the
              // message field or it would be lost.
              onRemove(id)
              returnToMessageField()
            }}
          >
            <X />
          </Button>
        </li>
      ))}
    </ul>
  )
}
