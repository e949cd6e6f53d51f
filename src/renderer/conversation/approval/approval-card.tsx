/*
 * Puts one waiting approval before the person and sends back the answer. The approval supplies the
 * wording, the preview and the details, and decides which buttons appear. Three things can hold
 * back the allowing buttons: the quiet window, an answer under way, and a confirmation phrase not
 * yet typed. Every button that answers goes through the one answer function of useAnswer, with
 * "deny", "allow_once", "allow_task" or "hold", and a failure it reports is shown at the bottom of
 * the card.
 */
import { Ellipsis } from 'lucide-react'
import { useId, useState } from 'react'
import { BRAND } from '../../../shared/brand.ts'
import type { PresentedApproval } from '../../../shared/tasks/approvals.ts'
import { approvalCopy, taskGrantCopy } from '../../foundation/approvals/index.ts'
import { COPY } from '../../foundation/copy/index.ts'
import { Button, type ButtonProps } from '../../foundation/kit/buttons/button.tsx'
import { cn } from '../../foundation/kit/cn.ts'
import { Input } from '../../foundation/kit/fields/input.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '../../foundation/kit/popups/dropdown-menu.tsx'
import { TruncateStart } from '../../foundation/kit/truncate-start.tsx'
import { DisclosureButton } from '../disclosure/disclosure.tsx'
import { ApprovalActionDetail, ApprovalActionPreview } from './action-views.tsx'
import { useAnswer } from './use-answer.ts'
import { useDetails } from './use-details.ts'
import { useQuietWindow } from './use-quiet-window.ts'

/**
 * TaskApproval picks the approval and uses its requestId as the key, so a new request mounts a new
 * card and no typed phrase or open state carries over from the last one.
 */
interface ApprovalCardProps {
  approval: PresentedApproval
  /** The task's folder. */
  cwd: string | undefined
  /** How many questions of the task wait, this one included. */
  queued: number
  /** Another card stood in its place a moment ago. */
  replacesAnother: boolean
}

/**
 * One question of the agent's. The main process judges every answer; the card mirrors its rules only so that a
 * button is enabled when its answer can succeed.
 */
export function ApprovalCard({ approval, cwd, queued, replacesAnother }: ApprovalCardProps) {
  const { action, held, destructive, confirmationPhrase, grantOffer, guardian } = approval
  // The heading cuts site off the end of title by its length, to shorten the two parts
  // differently, so title has to end with site. With the empty default nothing is cut and the
  // title stays whole.
  const { title, site = '', caution, confirmLabel } = approvalCopy(approval)
  // The next click or key may do something else entirely.
  const isOnceFirst =
    !grantOffer || (action.kind === 'browser' && ['click', 'press'].includes(action.action.text))
  const details = useDetails(approval, cwd)
  // While this is true both allowing buttons are disabled, but declining and holding stay
  // possible.
  const isQuiet = useQuietWindow(approval.acceptDecisionsAfter, replacesAnother)
  // Kept here and not in Confirmation, because both canAllow and useAnswer need the text.
  const [typed, setTyped] = useState('')
  const { answer, isPending, failure } = useAnswer(approval, typed)
  // The phrase has to match exactly, including case and spaces: for "delete", neither "Delete" nor
  // "delete " enables the buttons. A destructive action that comes with an undefined phrase cannot
  // be allowed from here, since typed is a string and equals no undefined.
  const canAllow = !isQuiet && !isPending && (!destructive || typed === confirmationPhrase)

  // A live question has the alert role, so that screen readers announce it at once; a held one has
  // no such role and is marked as waiting instead. The count appears from two questions on,
  // because it includes this one. The box of the details stays in the page while hidden and keeps
  // its id, but ApprovalActionDetail is mounted only when it is open, so a long patch costs
  // nothing before that.
  return (
    <section
      aria-label="Action approval"
      role={held ? undefined : 'alert'}
      className={cn(
        'flex flex-col gap-2.5 rounded-xl bg-card px-4 pt-4 pb-3',
        // No higher than its place above the composer, or that would scroll too and cut the card off. Its details scroll
        // or, in a low window, all of it, which there gives way to a long draft as far as it can still be read.
        'max-h-[calc(var(--notices-height)-1.75rem)] low:min-h-36 low:shrink! low:overflow-y-auto low:*:shrink-0',
        'starting:translate-y-2 starting:opacity-0 transition-[translate,opacity] duration-200',
        held ? 'ring ring-border' : 'shadow-md',
      )}
    >
      <div>
        <div className="flex items-baseline gap-3 whitespace-nowrap text-muted-foreground text-xs">
          <h2 title={title} className="mr-auto flex min-w-0 font-semibold text-foreground text-sm">
            <span className={site ? 'whitespace-pre' : 'truncate'}>
              {title.slice(0, title.length - site.length)}
            </span>
            {site && <TruncateStart>{site}</TruncateStart>}
          </h2>
          {queued > 1 && <span className="tabular-nums">{COPY.approvals.queued(queued)}</span>}
          {held && <span className="font-medium text-warning">{COPY.approvals.waiting}</span>}
        </div>
        {caution && <p className="text-muted-foreground text-ui">{caution}</p>}
      </div>
      <ApprovalActionPreview action={action} />
      {destructive && confirmationPhrase && (
        <Confirmation
          phrase={confirmationPhrase}
          subject={action.kind === 'fileChange' ? 'deletion' : 'irreversible action'}
          typed={typed}
          onType={setTyped}
        />
      )}

      <div className="flex flex-wrap items-center justify-end gap-2">
        <DisclosureButton {...details.button} className="mr-auto h-7">
          Details
        </DisclosureButton>
        <Answer
          variant="ghost"
          title={COPY.approvals.declineHint}
          disabled={isPending}
          onClick={() => answer('deny')}
        >
          {COPY.approvals.decline}
        </Answer>
        <Answer
          variant={isOnceFirst ? 'default' : 'outline'}
          disabled={!canAllow}
          onClick={() => answer('allow_once')}
        >
          {confirmLabel}
        </Answer>
        {grantOffer && (
          <Answer
            variant={isOnceFirst ? 'outline' : 'default'}
            disabled={!canAllow}
            onClick={() => answer('allow_task')}
          >
            {COPY.approvals.allowForTask}
          </Answer>
        )}
        {!held && <MoreOptions disabled={isPending} onHold={() => answer('hold')} />}
      </div>
      {grantOffer && (
        <p className="text-balance text-right text-muted-foreground text-xs">
          {COPY.approvals.taskCovers(taskGrantCopy(approval))}
        </p>
      )}

      <div
        id={details.body.id}
        hidden={!details.open}
        className="-mx-4 flex flex-col gap-2 border-t px-4 pt-3 pb-1 not-low:overflow-y-auto"
      >
        {guardian && (
          <p className="wrap-anywhere select-text text-muted-foreground text-ui">
            {BRAND.shortName} paused for review: {guardian.rationale}
          </p>
        )}
        {details.open && <ApprovalActionDetail action={action} />}
      </div>
      {failure && (
        <p role="alert" className="wrap-anywhere select-text text-destructive text-ui">
          {failure}
        </p>
      )}
    </section>
  )
}

/**
 * The remaining props are spread last, so a className passed in would replace this look and not
 * add to it.
 */
function Answer({ variant, ...props }: ButtonProps) {
  const look = cn('px-3', variant === 'ghost' && 'text-muted-foreground')
  return <Button variant={variant} size="sm" shape="pill" className={look} {...props} />
}

/**
 * Holds no state of its own: the card passes the text in and gets each change back through onType.
 */
function Confirmation({
  phrase,
  subject,
  typed,
  onType,
}: {
  phrase: string
  /** An edit that deletes can be undone. */
  subject: string
  typed: string
  onType: (text: string) => void
}) {
  // Ties the label to its input, so that a click on the label focuses the field and its text names
  // it.
  const id = useId()
  return (
    <div className="flex flex-col gap-1.5">
      <label htmlFor={id} className="text-destructive text-ui">
        Type <code className="select-text font-semibold text-xs">{phrase}</code> to confirm this {subject}.
      </label>
      <Input
        id={id}
        autoComplete="off"
        spellCheck={false}
        className="font-mono text-xs md:text-xs"
        value={typed}
        onChange={event => onType(event.target.value)}
      />
    </div>
  )
}

/**
 * Offered while the question is live, since a held one has nothing left to hold. The trigger is
 * drawn as the given Button, which shows just an icon and therefore needs its aria-label.
 */
function MoreOptions({ disabled, onHold }: { disabled: boolean; onHold: () => void }) {
  return (
    <DropdownMenu>
      <DropdownMenuTrigger
        disabled={disabled}
        render={
          <Button
            variant="ghost"
            size="icon-sm"
            shape="pill"
            aria-label="More approval options"
            className="-mx-1 text-muted-foreground"
          />
        }
      >
        <Ellipsis />
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        <DropdownMenuItem title={COPY.approvals.notNowHint} onClick={onHold}>
          {COPY.approvals.notNow}
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
