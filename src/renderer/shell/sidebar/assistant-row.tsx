/*
 * Draws one task row of the sidebar: a status icon, the name, and a cell at the end that the age
 * or alert dot shares with the actions menu. The row's status decides what icon and cell show, and
 * one table gives both the same words and color for an alert. The open button stretches over the
 * whole row, while the menu stays a button of its own beside it.
 */
import { CircleAlert } from 'lucide-react'
import type { NavigateFunction } from 'react-router'
import { formatCompactAge } from '../../foundation/format/index.ts'
import { keepInView } from '../../foundation/keep-in-view.ts'
import { cn } from '../../foundation/kit/cn.ts'
import { Spinner } from '../../foundation/kit/feedback/spinner.tsx'
import { SidebarMenuItem } from '../../foundation/kit/sidebar/sidebar-parts.tsx'
import { taskPath } from '../routing/navigation.ts'
import { TaskActionsMenu } from '../task-menu/task-actions-menu.tsx'
import type { RowStatus, SidebarTaskRow } from './task-rows.ts'

/**
 * Only the states that call for attention are listed; idle and working are handled apart wherever
 * this table is read.
 */
const ALERTS = {
  blocked: { label: 'Needs you', tone: 'text-warning' },
  error: { label: 'Task failed', tone: 'text-destructive' },
}

/** While the pointer or the keyboard is on a row, its menu stands in the place of its age. */
const AT_REST =
  'group-hover/row:opacity-0 group-has-focus-visible/row:opacity-0 group-has-aria-expanded/row:opacity-0'
/**
 * The menu button is made transparent and not removed, so the keyboard can still reach it and by
 * that bring it up. While its menu is open it stays visible, even when the pointer has left the
 * row.
 */
const ON_DEMAND =
  'absolute inset-0 m-auto size-6 opacity-0 aria-expanded:opacity-100 group-hover/row:opacity-100 group-has-focus-visible/row:opacity-100'

/**
 * `now` comes from above, so all rows reckon their ages from the same moment.
 */
interface AssistantRowProps {
  row: SidebarTaskRow
  active: boolean
  now: number
  navigate: NavigateFunction
}

/** One task in the sidebar. */
export function AssistantRow({ row, active, now, navigate }: AssistantRowProps) {
  // A `parentName` marks a specialist's row: it is indented, gets a line at its left edge and
  // names the parent in its label.
  const { id, name, parentName } = row
  // The data attributes are undefined and not false when they don't apply, since the styles ask
  // only whether they are present. Archiving the open task leads home; archiving another one
  // leaves the screen as it is.
  return (
    <SidebarMenuItem
      ref={active ? keepInView : undefined}
      data-active={active || undefined}
      data-specialist={parentName ? true : undefined}
      className="group/row flex h-9 items-center rounded-md pr-2 pl-2 transition-[background-color] hover:bg-muted data-specialist:ml-4 data-active:bg-accent"
    >
      {/* Its ::after covers the row, so that all of the row opens the task and shows the focus ring. */}
      <button
        type="button"
        aria-label={parentName ? `Open ${name}, a specialist of ${parentName}` : `Open ${name}`}
        aria-current={active ? 'page' : undefined}
        className="flex h-full min-w-0 flex-1 items-center gap-2 text-left outline-none after:absolute after:inset-0 after:rounded-md after:outline-ring/40 focus-visible:after:outline-3"
        onClick={() => navigate(taskPath(id))}
      >
        {parentName && <span className="absolute inset-y-0 -left-px w-px bg-border" />}
        <TaskStatusIcon status={row.status} />
        <span dir="auto" className="truncate">
          {name}
        </span>
      </button>
      <div className="relative ml-2 flex h-6 min-w-6 shrink-0 items-center justify-center">
        <StatusCell row={row} now={now} />
        <TaskActionsMenu
          task={{ id, title: name, archived: false }}
          className={ON_DEMAND}
          onArchived={active ? () => navigate('/') : undefined}
        />
      </div>
    </SidebarMenuItem>
  )
}

/**
 * An idle task gets an empty box as wide as the alert icon, so that names line up. After the two
 * early returns only states with an entry in `ALERTS` remain, which the last lookup relies on.
 */
function TaskStatusIcon({ status }: { status: RowStatus }) {
  if (status === 'idle') return <span aria-hidden className="size-4 shrink-0" />
  if (status === 'working') return <Spinner aria-label="Task is working" className="text-primary" />
  const { label, tone } = ALERTS[status]
  return <CircleAlert role="img" aria-label={label} className={cn('size-4', tone)} />
}

/**
 * Shows a dot for an alert, an age for an idle task and nothing for a working one, whose spinner
 * says enough. With a `lastActivityAt` of 0 there is no age to show, so the cell stays empty.
 */
function StatusCell({ row: { status, lastActivityAt }, now }: { row: SidebarTaskRow; now: number }) {
  const alert = (status === 'blocked' || status === 'error') && ALERTS[status]
  return (
    <span className={cn('text-2xs text-muted-foreground tabular-nums', AT_REST)}>
      {alert && (
        <span
          role="status"
          aria-label={alert.label}
          title={alert.label}
          className={cn('relative block size-1.5 rounded-full bg-current', alert.tone)}
        />
      )}
      {status === 'idle' && lastActivityAt > 0 && formatCompactAge(lastActivityAt, now)}
    </span>
  )
}
