import {
  Bot,
  FileText,
  Folder,
  FolderTree,
  Globe,
  type LucideIcon,
  Plug,
  Search,
  Terminal,
} from 'lucide-react'
import { memo } from 'react'
import { stepOutcome } from '../../../shared/daemon/step-outcome.ts'
import type { ThreadItem } from '../../../shared/daemon/thread-items.ts'
import { cn } from '../../foundation/kit/cn.ts'
import { CommentaryMessage } from '../message/commentary-message.tsx'
import { describeItem, type ItemIcon } from './describe-item.ts'
import { isBusy, itemResult } from './item-result.ts'
import { LineCounts } from './line-counts.tsx'
import { OutcomeMark } from './outcome-mark.tsx'

const ICONS: Record<ItemIcon, LucideIcon> = {
  terminal: Terminal,
  document: FileText,
  folderTree: FolderTree,
  magnifier: Search,
  folder: Folder,
  plug: Plug,
  robot: Bot,
  globe: Globe,
}

/** What all steps of a turn share. */
export interface StepContext {
  /** No question of the turn waits for the person any more. */
  isAnswered: boolean
  cwd?: string
}

interface StepProps extends StepContext {
  item: ThreadItem
  /** It is the newest step of a running turn. */
  active?: boolean
}

export const StepContent = memo(function StepContent(props: StepProps) {
  const { item, cwd } = props
  if (item.type !== 'agentMessage') return <ActivityStepRow {...props} />
  return <CommentaryMessage id={item.id} text={item.text} cwd={cwd} />
})

function ActivityStepRow({ item, active = false, isAnswered }: StepProps) {
  const descriptor = describeItem(item)
  if (!descriptor) return null
  const { title, detail, icon, delta } = descriptor
  const Icon = ICONS[icon]
  const outcome = stepOutcome(item)
  const result = itemResult(item, isAnswered)
  // With its line counts, an edit that was not made, or was undone, would pass for an applied one.
  const lines = isBusy(outcome) || outcome === 'completed' ? delta : undefined

  return (
    <div
      className={cn(
        'flex min-h-7 items-center gap-2 text-muted-foreground text-ui',
        active && isBusy(outcome) && 'shimmer',
      )}
    >
      {outcome ? <OutcomeMark outcome={outcome} /> : <span aria-hidden className="size-3.5 shrink-0" />}
      {/* Only the icon dims: the words would become too faint to read. */}
      <Icon className={cn('size-3.5', outcome === 'completed' && 'opacity-75')} />
      <span className="flex min-w-0 gap-1.5">
        <span className={detail ? 'shrink-0' : 'truncate'}>{title}</span>
        {detail && <span aria-hidden>·</span>}
        {detail && (
          <span title={detail} className="truncate">
            {detail}
          </span>
        )}
      </span>
      {lines && <LineCounts {...lines} className="ml-auto" />}
      {result && (
        <span
          title={result}
          className={cn('max-w-2/3 shrink-0 truncate font-mono text-2xs', !lines && 'ml-auto')}
        >
          {result}
        </span>
      )}
    </div>
  )
}
