/*
 * Draws the action that an approval card asks about, in two parts which the card places
 * separately: a preview that stays in sight and a detail for the part that folds out. Both branch
 * on the action's kind. Commands and patches pass through withoutWideBlanks before they are drawn,
 * while connector and browser input is turned into labelled fields by inputFieldsOf.
 */
import { Fragment } from 'react'
import type { DiffStat } from '../../../shared/daemon/thread-items.ts'
import type { ParsedAction } from '../../../shared/tasks/approvals.ts'
import { formatCount } from '../../foundation/format/index.ts'
import { cn } from '../../foundation/kit/cn.ts'
import { ScrollBox } from '../../foundation/kit/sections/scroll-box.tsx'
import { TruncateStart } from '../../foundation/kit/truncate-start.tsx'
import { PatchTable } from '../patch/patch-table.tsx'
import { type InputField, inputFieldsOf } from './input-fields.ts'
import { withoutWideBlanks } from './without-gaps.ts'

const CODE = 'select-text rounded-md bg-muted px-3 py-2 font-mono text-xs leading-5'

/**
 * Starts with its own separator, because it is put straight after other text: 3 added and 1
 * removed give " · +3 −1".
 */
const lineCounts = ({ added, removed }: DiffStat) => ` · +${added} −${removed}`

/** A whole command, or edits in one line. What a connector or the browser does is told by the card's title. */
export function ApprovalActionPreview({ action }: { action: ParsedAction }) {
  if (action.kind === 'command') {
    // An empty line at the edge of its box would pass for the end.
    return <WholeText text={withoutWideBlanks(action.command.text).replace(/\n\s*\n/g, '\n')} />
  }
  if (action.kind !== 'fileChange') return null
  // Only the first path is visible, and the tooltip holds them all: three paths show the first and
  // " +2 more". With no path the word "file" stands in.
  const paths = action.paths.map(({ text }) => text)
  return (
    <div title={paths.join(', ')} className={cn(CODE, 'flex')}>
      <TruncateStart>{paths[0] ?? 'file'}</TruncateStart>
      <span className="shrink-0 whitespace-pre text-muted-foreground">
        {paths.length > 1 && ` +${paths.length - 1} more`}
        {lineCounts(action.diffStat)}
      </span>
    </div>
  )
}

export function ApprovalActionDetail({ action }: { action: ParsedAction }) {
  switch (action.kind) {
    case 'command':
      return <p className="wrap-anywhere select-text text-muted-foreground text-xs">In {action.cwd.text}</p>
    // What runs later outside the sandbox is told first, above the count and the patch, so that a
    // long patch cannot push it down.
    case 'fileChange':
      return (
        <>
          {action.deferredExecutionPaths.length > 0 && (
            <p className="wrap-anywhere select-text text-ui text-warning">
              Runs later by itself, outside the sandbox:{' '}
              {action.deferredExecutionPaths.map(({ text }) => text).join(', ')}
            </p>
          )}
          <p className="text-muted-foreground text-xs tabular-nums">
            {formatCount(action.paths.length, 'file')}
            {lineCounts(action.diffStat)}
          </p>
          <div className="rounded-md border">
            <PatchTable wrap patch={withoutWideBlanks(action.patchPreview)} className="max-h-64" />
          </div>
        </>
      )
    // These two kinds carry an inputSummary, which inputFieldsOf needs.
    case 'connector':
    case 'browser':
      return <InputFields fields={inputFieldsOf(action)} />
    case 'network':
      return null // Refused without a card.
  }
}

function InputFields({ fields }: { fields: InputField[] }) {
  return (
    <ScrollBox className="max-h-56">
      <dl className="grid grid-cols-[auto_1fr] gap-x-3 gap-y-1 text-ui">
        {fields.map(({ label, text }) => (
          <Fragment key={label}>
            <dt className="text-muted-foreground">{label}</dt>
            <dd className="wrap-anywhere select-text whitespace-pre-wrap font-mono text-xs leading-5">
              {text}
            </dd>
          </Fragment>
        ))}
      </dl>
    </ScrollBox>
  )
}

/** Its height cuts a line in half to show that the text goes on. In a low window it gives way before the details do. */
function WholeText({ text }: { text: string }) {
  // The padding sits on the inner scroll box, so that the text scrolls through it. At a root size
  // of 16px the limit is 98px: less 8px of top padding, 90px remain, which is four and a half
  // lines of 20px. The high shrink factor makes this box give up height before its siblings, down
  // to its minimum.
  return (
    <div className={cn(CODE, 'flex min-h-9 shrink-99 p-0')}>
      <ScrollBox className="wrap-anywhere max-h-24.5 flex-1 whitespace-pre-wrap px-3 py-2">{text}</ScrollBox>
    </div>
  )
}
