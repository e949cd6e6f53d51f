/*
 * Sorts the loaded tasks into labelled groups and draws a row for each. The tasks and the threads
 * with pending approvals are made into rows once, and every group then picks its own from that one
 * list. The clock for the ages is read here too and passed down. If there are no tasks, a short
 * note takes the place of the groups.
 */
import { useQuery } from '@tanstack/react-query'
import { memo } from 'react'
import type { NavigateFunction } from 'react-router'
import type { ConversationSummary } from '../../../shared/tasks/tasks.ts'
import { usePendingApprovals } from '../../foundation/approvals/index.ts'
import { COPY } from '../../foundation/copy/index.ts'
import { useRelativeTimeTick } from '../../foundation/format/index.ts'
import {
  SidebarGroup,
  SidebarGroupContent,
  SidebarGroupLabel,
  SidebarMenu,
} from '../../foundation/kit/sidebar/sidebar-parts.tsx'
import { procedureQuery } from '../../foundation/link/index.ts'
import { AssistantRow } from './assistant-row.tsx'
import { rowsFor, type SidebarTaskRow, sidebarRows, TASK_GROUP_ORDER, type TaskGroup } from './task-rows.ts'

interface TaskGroupsProps {
  tasks: readonly ConversationSummary[]
  openId?: string
  /** Handed down, because a component that calls `useNavigate` is drawn again at every change of screen. */
  navigate: NavigateFunction
}

/**
 * The memo spares the rows when the sidebar renders with the same tasks, open task and `navigate`.
 * A new approval or a tick of the clock still draws them, through the hooks inside.
 */
export const TaskGroups = memo(function TaskGroups({ tasks, openId, navigate }: TaskGroupsProps) {
  const blockedThreads = new Set(usePendingApprovals(true).map(({ threadId }) => threadId))
  const now = useRelativeTimeTick()
  if (tasks.length === 0) return <TasksEmptyState />

  const rows = sidebarRows(tasks, blockedThreads)
  return TASK_GROUP_ORDER.map(group => (
    <TaskGroupRows key={group} group={group} rows={rows} openId={openId} now={now} navigate={navigate} />
  ))
})

/**
 * One archived hit is enough to tell the two notes apart, hence the limit of 1. Until the answer
 * comes, or if it fails, the note reads "No tasks yet."
 */
function TasksEmptyState() {
  const { data: archived } = useQuery(
    procedureQuery('conversations.search', { query: '', state: 'archived', limit: 1 }),
  )
  return (
    <p className="px-4 py-4 text-muted-foreground text-ui">
      {archived?.length ? 'No current tasks.' : 'No tasks yet.'}
    </p>
  )
}

interface TaskGroupRowsProps extends Omit<TaskGroupsProps, 'tasks'> {
  group: TaskGroup
  rows: SidebarTaskRow[]
  now: number
}

/**
 * Gets the rows of all groups and takes out its own; a group left without any shows no label
 * either.
 */
function TaskGroupRows({ group, rows, openId, now, navigate }: TaskGroupRowsProps) {
  const shown = rowsFor(rows, group, openId)
  if (shown.length === 0) return null
  return (
    <SidebarGroup className="py-1.5">
      <SidebarGroupLabel>{COPY.taskGroups[group]}</SidebarGroupLabel>
      <SidebarGroupContent>
        <SidebarMenu aria-label={COPY.taskGroups[group]}>
          {shown.map(row => (
            <AssistantRow key={row.id} row={row} active={row.id === openId} now={now} navigate={navigate} />
          ))}
        </SidebarMenu>
      </SidebarGroupContent>
    </SidebarGroup>
  )
}
