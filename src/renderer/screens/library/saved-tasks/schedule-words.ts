import type { SavedTaskSummary, ScheduleShape } from '../../../../shared/tasks/tasks.ts'
import { withFallbacks } from './schedule-choices.ts'

export const SCHEDULE_LABEL: Record<ScheduleShape['schedule'], string> = {
  manual: 'Never',
  hourly: 'Every hour',
  daily: 'Every day',
  weekdays: 'Weekdays',
  weekly: 'Every week',
}

export const WEEKDAYS = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday']

// Not by an `Intl.DateTimeFormat` that is kept: it would stay in the time zone it was made in, also after a flight.
const timeOfDay = (date: Date) => date.toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' })
const weekdayOf = (date: Date) => date.toLocaleDateString(undefined, { weekday: 'short' })

export const twoDigits = (number: number): string => String(number).padStart(2, '0')

/** The time of day, and before it the weekday unless that is today. */
export function formatWhen(time: number, now = Date.now()): string {
  const date = new Date(time)
  const isToday = date.toDateString() === new Date(now).toDateString()
  return isToday ? timeOfDay(date) : `${weekdayOf(date)} ${timeOfDay(date)}`
}

/** One line that says when a saved task runs, and in which folder. */
export function describe(task: SavedTaskSummary, now = Date.now()): string {
  const { schedule, state, nextRunAt, workspacePath } = task
  const runsByItself = schedule !== 'manual' && state === 'enabled'
  const next = runsByItself && nextRunAt !== null && `next ${formatWhen(nextRunAt, now)}`
  return [rhythmOf(task), next, workspacePath && folderName(workspacePath)].filter(Boolean).join(' · ')
}

function rhythmOf(task: SavedTaskSummary): string {
  if (task.schedule === 'manual') return 'Run when you want it'
  if (task.state === 'paused') return 'Paused'
  const { minute, weekday } = withFallbacks(task)
  if (task.schedule === 'hourly') return `Every hour at :${twoDigits(minute)}`
  const days = task.schedule === 'weekly' ? `Every ${WEEKDAYS[weekday]}` : SCHEDULE_LABEL[task.schedule]
  return `${days} at ${formatTime(task.scheduleHour, task.scheduleMinute)}`
}

function formatTime(hour: number | null, minute: number | null): string {
  if (hour === null || minute === null) return 'an unset time'
  // Any day will do on which the clocks did not change.
  return timeOfDay(new Date(2001, 0, 1, hour, minute))
}

const folderName = (path: string): string => path.split('/').findLast(Boolean) ?? path
