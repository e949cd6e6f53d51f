import type { ScheduleShape } from '../../../../shared/tasks/tasks.ts'

export type SchedulePatch = Partial<ScheduleShape>

const HOURLY_MINUTES = [0, 15, 30, 45]
const MONDAY = 1

/** The stored time, with Monday at nine for what it lacks. */
export const withFallbacks = ({ scheduleHour, scheduleMinute, scheduleWeekday }: ScheduleShape) => ({
  hour: scheduleHour ?? 9,
  minute: scheduleMinute ?? 0,
  weekday: scheduleWeekday ?? MONDAY,
})

/** Another rhythm, with all the fields that it needs: without one of them the task would never come due. */
export function repeatPatch(stored: ScheduleShape, schedule: ScheduleShape['schedule']): SchedulePatch {
  // The stored time stays, for the day on which the person turns the schedule on again.
  if (schedule === 'manual') return { schedule }
  const { hour, minute, weekday } = withFallbacks(stored)
  return {
    schedule,
    scheduleHour: schedule === 'hourly' ? null : hour,
    scheduleMinute: minute,
    scheduleWeekday: schedule === 'weekly' ? weekday : null,
  }
}

/** The quarter hours, and the current minute if it is none of them. */
export const minuteChoices = (current: number): number[] =>
  [...new Set([...HOURLY_MINUTES, current])].sort((a, b) => a - b)
