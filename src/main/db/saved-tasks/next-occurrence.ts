import type { ScheduleShape } from '../../../shared/tasks/tasks.ts'

const SUNDAY = 0
const SATURDAY = 6

/**
 * The first occurrence after `after`, on the local wall clock; null for a schedule that lacks a field it needs.
 *
 * Each candidate is built anew from the schedule's own hour and minute. On the day the clocks go forward 02:30 reads
 * 03:30, and a candidate that was moved on from there would keep that shift.
 */
export function nextOccurrence(shape: ScheduleShape, after: number): number | null {
  const { schedule, scheduleHour: hour, scheduleMinute: minute, scheduleWeekday: weekday } = shape
  if (schedule === 'manual' || minute === null) return null
  const from = new Date(after)
  const [year, month, date] = [from.getFullYear(), from.getMonth(), from.getDate()]
  const firstLater = (candidates: Date[]) =>
    candidates.find(time => time.getTime() > after)?.getTime() ?? null

  if (schedule === 'hourly')
    return firstLater([0, 1].map(hours => new Date(year, month, date, from.getHours() + hours, minute)))
  if (hour === null) return null

  const runsOn = {
    daily: () => true,
    weekdays: (day: number) => day !== SATURDAY && day !== SUNDAY,
    weekly: (day: number) => day === weekday,
  }[schedule]
  const comingWeek = Array.from({ length: 8 }, (_, days) => new Date(year, month, date + days, hour, minute))
  return firstLater(comingWeek.filter(time => runsOn(time.getDay())))
}
