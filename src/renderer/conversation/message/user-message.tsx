/*
 * Renders one message of the person, or one that another task sent in their place. The parts are
 * split two ways: text and references become one string for the bubble, and files, images and
 * artifacts become chips below it. A message from another task shows that string literally, while
 * the person's own goes through Markdown. A message of attachments alone has no bubble.
 */
import { Paperclip } from 'lucide-react'
import { memo } from 'react'
import { isFromTask, type MessagePart } from '../../../shared/tasks/message-parts.ts'
import { cn } from '../../foundation/kit/cn.ts'
import { Markdown } from '../markdown/markdown.tsx'
import { CollapsibleBody } from './collapsible-body.tsx'
import { attachmentsOf, notSentLine, partsToMarkdown } from './message-content.ts'

interface UserMessageProps {
  id: string
  parts: readonly MessagePart[]
  /** It has been sent but is not stored yet. */
  pending?: boolean
  /**
   * Failure wins over pending: a message with both flags is shown at full strength, with the line
   * that it was not sent.
   */
  failed?: boolean
  /**
   * Only a few short causes are repeated below the message. With another cause, or none, the line
   * is just "Not sent."
   */
  failure?: string
  cwd?: string
}

/**
 * The memo compares props by identity, so a parent must keep the same parts array to spare a
 * render, and must pass a new one rather than change it in place.
 */
export const UserMessage = memo(function UserMessage({
  id,
  parts,
  pending,
  failed,
  failure,
  cwd,
}: UserMessageProps) {
  const text = partsToMarkdown(parts)
  const attachments = attachmentsOf(parts)

  return (
    <article
      aria-label="User message"
      data-slot="message"
      data-role="user"
      data-message-id={id}
      className={cn('flex flex-col items-end gap-1.5', pending && !failed && 'opacity-60')}
    >
      {isFromTask(parts) && <p className="text-muted-foreground text-xs">From another task</p>}
      {text.trim() && (
        <div className="max-w-3/4 rounded-xl bg-accent px-3.5 py-2">
          <CollapsibleBody>
            {isFromTask(parts) ? (
              // As Markdown it could hide tags and comments, which the agent reads.
              <p className="wrap-anywhere select-text whitespace-pre-wrap leading-6 [font-variant-ligatures:none]">
                {text}
              </p>
            ) : (
              <Markdown text={text} mode="typed" cwd={cwd} />
            )}
          </CollapsibleBody>
        </div>
      )}
      {attachments.length > 0 && (
        <div className="flex max-w-3/4 flex-wrap justify-end gap-1.5">
          {attachments.map(({ name, tooltip }, index) => (
            <span
              // biome-ignore lint/suspicious/noArrayIndexKey: names can repeat, and the list never changes.
              key={index}
              title={tooltip}
              className="flex h-7 max-w-48 items-center gap-1.5 rounded-md bg-card px-2 text-xs shadow-sm"
            >
              <Paperclip className="size-3 text-muted-foreground" />
              <span className="truncate">{name}</span>
            </span>
          ))}
        </div>
      )}
      {failed && <p className="text-destructive text-xs">{notSentLine(failure)}</p>}
    </article>
  )
})
