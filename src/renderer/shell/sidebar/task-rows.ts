import { isWorking } from '../../../shared/daemon/threads.ts'
import { isMissionTerminal, type MissionState } from '../../../shared/tasks/missions.ts'
import type { ConversationSummary } from '../../../shared/tasks/tasks.ts'

export const TASK_GROUP_ORDER = ['needs-you', 'working', 'ready'] as const
export type TaskGroup = (typeof TASK_GROUP_ORDER)[number]

export type RowStatus = 'blocked' | 'working' | 'error' | 'idle'

export interface SidebarTaskRow {
  id: string
  name: string
  group: TaskGroup
  status: RowStatus
  lastActivityAt: number
  /** Set for a specialist that is listed under the task that brought it in. */
  parentName?: string
}

type Task = Pick<
  ConversationSummary,
  | 'id'
  | 'title'
  | 'status'
  | 'threadId'
  | 'lastActivityAt'
  | 'lastTurnEndedAt'
  | 'parentConversationId'
  | 'awaitsHandBack'
> & {
  mission: Pick<NonNullable<ConversationSummary['mission']>, 'state' | 'endedAt'> | null
}

const RECENT_LIMIT = 6

const nameOf = (task: Task) => task.title || 'Untitled task'

/** The rows of all groups, in the order they are shown. `blockedThreads` wait for an approval. */
export function sidebarRows(tasks: readonly Task[], blockedThreads: ReadonlySet<string>): SidebarTaskRow[] {
  const isBlocked = ({ threadId, awaitsHandBack }: Task) =>
    awaitsHandBack || (threadId !== null && blockedThreads.has(threadId))
  return TASK_GROUP_ORDER.flatMap(group => {
    const members = tasks.filter(task => groupForTask(task, isBlocked(task)) === group)
    return orderByParent(members).map(({ task, parent }) => ({
      id: task.id,
      name: nameOf(task),
      group,
      status: rowStatus(task, isBlocked(task)),
      lastActivityAt: task.lastActivityAt,
      ...(parent && { parentName: nameOf(parent) }),
    }))
  })
}

/** The rows that a group shows. The recent ones are capped, but never without the open task. */
export function rowsFor(
  rows: readonly SidebarTaskRow[],
  group: TaskGroup,
  openId?: string,
): SidebarTaskRow[] {
  return rows
    .filter(row => row.group === group)
    .filter((row, position) => group !== 'ready' || position < RECENT_LIMIT || row.id === openId)
}

/**
 * Undefined where only the thread tells how the task is: once it has gone on after its Mission's end, and before the
 * Mission's first turn, which never comes if its message was refused.
 */
function missionState({ mission, status, lastTurnEndedAt }: Task): MissionState | undefined {
  if (!mission || lastTurnEndedAt === null) return undefined
  if (!isMissionTerminal(mission.state)) return mission.state
  const hasGoneOn = isWorking(status) || lastTurnEndedAt > (mission.endedAt ?? Infinity)
  return hasGoneOn ? undefined : mission.state
}

// For group and status alike, an ended mission outranks the thread, which a limit or Stop can leave in "error".
function groupForTask(task: Task, isBlocked: boolean): TaskGroup {
  const mission = missionState(task)
  if (isBlocked) return 'needs-you'
  if (mission && isMissionTerminal(mission)) return 'ready'
  if (task.status === 'error' || mission === 'needs_you') return 'needs-you'
  return mission === 'running' || isWorking(task.status) ? 'working' : 'ready'
}

function rowStatus(task: Task, isBlocked: boolean): RowStatus {
  const mission = missionState(task)
  if (isBlocked) return 'blocked'
  if (mission && isMissionTerminal(mission)) return mission === 'failed' ? 'error' : 'idle'
  if (isWorking(task.status)) return 'working'
  if (task.status === 'error') return 'error'
  return mission === 'needs_you' ? 'blocked' : 'idle'
}

/** Puts children right under their parent. Nesting is one level deep: deeper tasks come last, as ordinary rows. */
function orderByParent(tasks: readonly Task[]): { task: Task; parent?: Task }[] {
  const isChildOf = (parent: Task, task: Task) => task !== parent && task.parentConversationId === parent.id
  const roots = tasks.filter(task => !tasks.some(parent => isChildOf(parent, task)))
  const families = roots.flatMap(parent => [
    { task: parent },
    ...tasks.filter(task => isChildOf(parent, task)).map(task => ({ task, parent })),
  ])
  const listed = new Set(families.map(({ task }) => task))
  return [...families, ...tasks.filter(task => !listed.has(task)).map(task => ({ task }))]
}
