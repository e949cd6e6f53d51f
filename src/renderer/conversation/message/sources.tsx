/*
 * Lists the pages cited by an answer as a row of pills, folded behind a button with their count
 * when there are many. A citation without a passage is a plain link to its page. One with a
 * passage opens a popover that shows the passage and carries the link instead. An address that
 * isn't http or https still gets its pill, but its link has no destination.
 */
import type { SourceReference } from '../../../shared/tasks/message-parts.ts'
import { hostOf } from '../../foundation/format/index.ts'
import {
  Popover,
  PopoverContent,
  PopoverDescription,
  PopoverTitle,
  PopoverTrigger,
} from '../../foundation/kit/popups/popover.tsx'
import { ScrollBox } from '../../foundation/kit/sections/scroll-box.tsx'
import { DisclosureButton, useDisclosure } from '../disclosure/disclosure.tsx'

const MAX_UNFOLDED = 4
const PILL =
  'flex h-7 max-w-72 items-center gap-1.5 rounded-md bg-muted pr-2 pl-1.5 text-xs transition-colors hover:bg-accent'

/** The pages that an answer cites. */
export function Sources({ citations }: { citations: readonly SourceReference[] }) {
  const { open, button, body } = useDisclosure()
  // Four citations stand open with no button. A fifth folds the whole row, not just the surplus,
  // until the person opens it.
  const folds = citations.length > MAX_UNFOLDED

  return (
    <section aria-label="Sources" className="mt-3 flex flex-col items-start gap-2">
      {folds && (
        <DisclosureButton {...button}>
          <span className="font-medium">Sources</span>{' '}
          <span className="tabular-nums">{citations.length}</span>
        </DisclosureButton>
      )}
      <div id={body.id} hidden={folds && !open} className="flex max-w-full flex-wrap gap-1.5">
        {citations.map((citation, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: one page can be cited twice, and the list never changes.
          <CitationPill key={index} citation={citation} index={index} />
        ))}
      </div>
    </section>
  )
}

/**
 * The index serves only the spoken label, which counts from one: index 0 is read as "Source 1".
 */
function CitationPill({
  citation: { title, url, citedText },
  index,
}: {
  citation: SourceReference
  index: number
}) {
  const host = hostOf(url)
  // A missing passage and one of nothing but white space both end up falsy here, so neither opens
  // an empty popover.
  const passage = citedText?.trim()
  // The address comes from the web, and only a web page is a source.
  const link = {
    href: /^https?:\/\//i.test(url) ? url : undefined,
    target: '_blank',
    rel: 'noreferrer noopener',
  }

  if (!passage) {
    return (
      <a {...link} className={PILL}>
        <CitationBody title={title} host={host} />
      </a>
    )
  }
  // The pill is now the popover's trigger and can't be a link too, so the same link properties go
  // to "Open page" inside. The label says what a press does, as the visible title and host don't.
  return (
    <Popover>
      <PopoverTrigger
        aria-label={`Source ${index + 1}: ${title} on ${host}. Show the passage.`}
        className={PILL}
      >
        <CitationBody title={title} host={host} />
      </PopoverTrigger>
      <PopoverContent align="start" className="flex w-88 max-w-[calc(100vw-2rem)] flex-col gap-3">
        <div>
          <PopoverTitle className="wrap-anywhere line-clamp-2">{title}</PopoverTitle>
          <PopoverDescription className="truncate font-mono text-xs">{host}</PopoverDescription>
        </div>
        <ScrollBox className="max-h-64">
          <blockquote className="wrap-anywhere select-text border-l-2 pl-3 text-ui">{passage}</blockquote>
        </ScrollBox>
        <div className="flex justify-between text-muted-foreground text-xs">
          <span className="tabular-nums">{passage.length.toLocaleString()} characters</span>
          <a {...link} className="rounded-xs font-medium text-primary hover:underline">
            Open page ↗
          </a>
        </div>
      </PopoverContent>
    </Popover>
  )
}

/**
 * Shared by both kinds of pill so that they look alike. The badge is the first letter of the host,
 * and stays blank if the host is empty. The title gives way first when space is short, since the
 * host doesn't shrink.
 */
function CitationBody({ title, host }: { title: string; host: string }) {
  return (
    <>
      <span
        aria-hidden
        className="grid size-4 shrink-0 place-items-center rounded-xs bg-accent font-medium text-2xs"
      >
        {host.charAt(0).toUpperCase()}
      </span>
      <span className="truncate">{title}</span>
      <span className="max-w-32 shrink-0 truncate font-mono text-2xs text-muted-foreground">{host}</span>
    </>
  )
}
