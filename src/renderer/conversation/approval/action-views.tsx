import type { DiffStat } from '../../../shared/daemon/thread-items.ts'
import type { ParsedAction } from '../../../shared/tasks/approvals.ts'
import { formatCount } from '../../foundation/format/index.ts'
import { cn } from '../../foundation/kit/cn.ts'
import { ScrollBox } from '../../foundation/kit/sections/scroll-box.tsx'

const CODE = 'select-text rounded-md bg-muted px-3 py-2 font-mono text-xs leading-5'

const lineCounts = ({ added, removed }: DiffStat) => ` · +${added} −${removed}`

/** The action in one line. A connector's or the browser's is told by the card's title. */
export function ApprovalActionPreview({ action }: { action: ParsedAction }) {
  if (action.kind === 'command') {
    return (
      <div title={action.command.text} className={cn(CODE, 'truncate')}>
        {action.command.text}
      </div>
    )
  }
  if (action.kind !== 'fileChange') return null
  const paths = action.paths.map(({ text }) => text)
  return (
    <div title={paths.join(', ')} className={cn(CODE, 'flex')}>
      {/* Cut at its start, since the end of a path is what tells the file. */}
      <span dir="rtl" className="truncate">
        <bdi dir="ltr">{paths[0] ?? 'file'}</bdi>
      </span>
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
      return <WholeText text={action.command.text} className="max-h-28" />
    case 'fileChange':
      return (
        <>
          <p className="text-muted-foreground text-xs tabular-nums">
            {formatCount(action.paths.length, 'file')}
            {lineCounts(action.diffStat)}
          </p>
          <WholeText text={action.patchPreview} className="max-h-44" />
        </>
      )
    case 'connector':
    case 'browser':
      return <WholeText text={action.inputSummary.text} className="max-h-36" />
    case 'network':
      return null // Refused without a card.
  }
}

function WholeText({ text, className }: { text: string; className: string }) {
  return (
    <div className={cn(CODE, 'p-0')}>
      <ScrollBox className={cn('wrap-anywhere whitespace-pre-wrap px-3 py-2', className)}>{text}</ScrollBox>
    </div>
  )
}
