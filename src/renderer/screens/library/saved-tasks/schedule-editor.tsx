/*
 * Edits the schedule of a saved task in one line of choices. The rhythm decides which other fields
 * appear: minutes for hourly, day and time for weekly, time alone for daily and weekdays. No draft
 * of the schedule is kept: each choice leaves as a patch through `onChange`, and the new value
 * returns through `task`. Only the time field remembers anything, namely half-typed text.
 */
import { useState } from 'react'
import { SAVED_TASK_SCHEDULES, type ScheduleShape } from '../../../../shared/tasks/tasks.ts'
import {
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
} from '../../../foundation/kit/choices/select.tsx'
import { Input } from '../../../foundation/kit/fields/input.tsx'
import { minuteChoices, repeatPatch, type SchedulePatch, withFallbacks } from './schedule-choices.ts'
import { SCHEDULE_LABEL, twoDigits, WEEKDAYS } from './schedule-words.ts'

const SCHEDULES = SAVED_TASK_SCHEDULES.map(value => ({ value, label: SCHEDULE_LABEL[value] }))
/**
 * The index is the stored weekday, with 0 for Sunday and 1 for Monday, so the order of `WEEKDAYS`
 * must not change.
 */
const DAYS = WEEKDAYS.map((label, value) => ({ value, label }))

interface ScheduleEditorProps {
  task: ScheduleShape
  /**
   * The patch holds only the fields to write. A new rhythm brings its companion fields along
   * through `repeatPatch`, while a new minute or day travels alone.
   */
  onChange: (patch: SchedulePatch) => void
}

/** One line that reads like a sentence. Every choice is written at once. */
export function ScheduleEditor({ task, onChange }: ScheduleEditorProps) {
  const { schedule } = task
  // The fallbacks are for display and are not written by showing them: a daily task without a
  // stored hour and minute shows 09:00 here while both remain null.
  const { hour, minute, weekday } = withFallbacks(task)
  return (
    <div className="flex flex-wrap items-center gap-2 rounded-md bg-muted px-3 py-2 text-muted-foreground text-ui">
      Repeat
      <Choice
        label="Repeat"
        value={schedule}
        items={SCHEDULES}
        onChange={chosen => onChange(repeatPatch(task, chosen))}
      />
      {schedule === 'hourly' && (
        <>
          <span className="ml-2">At</span>
          <Choice
            label="Minutes past the hour"
            value={minute}
            items={minuteChoices(minute).map(value => ({ value, label: `:${twoDigits(value)}` }))}
            onChange={scheduleMinute => onChange({ scheduleMinute })}
          />
          past the hour
        </>
      )}
      {schedule === 'weekly' && (
        <>
          <span className="ml-2">On</span>
          <Choice
            label="Day of the week"
            value={weekday}
            items={DAYS}
            onChange={scheduleWeekday => onChange({ scheduleWeekday })}
          />
        </>
      )}
      {schedule !== 'manual' && schedule !== 'hourly' && (
        <>
          <span className="ml-2">At</span>
          <TimeField stored={`${twoDigits(hour)}:${twoDigits(minute)}`} onChange={onChange} />
        </>
      )}
    </div>
  )
}

interface ChoiceProps<Value> {
  label: string
  value: Value
  items: { value: Value; label: string }[]
  onChange: (value: Value) => void
}

/**
 * The select can report null, which is no choice and is dropped. The test is against null and not
 * for truthiness, because 0 is a real value: the full hour, or Sunday.
 */
function Choice<Value extends string | number>({ label, value, items, onChange }: ChoiceProps<Value>) {
  return (
    <Select items={items} value={value} onValueChange={chosen => chosen !== null && onChange(chosen)}>
      <SelectTrigger size="sm" aria-label={label} className="text-foreground text-ui">
        <SelectValue />
      </SelectTrigger>
      <SelectContent aria-label={label} align="start" alignItemWithTrigger={false}>
        {items.map(item => (
          <SelectItem key={item.value} value={item.value}>
            {item.label}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  )
}

/** While the person types it shows their digits, which are not always a whole time. */
function TimeField({ stored, onChange }: { stored: string } & Omit<ScheduleEditorProps, 'task'>) {
  // Undefined means that nothing is being typed and the stored time shows. Leaving the field
  // returns to that, which also discards an incomplete entry.
  const [typed, setTyped] = useState<string>()
  return (
    <Input
      type="time"
      aria-label="Time of day"
      className="h-7 w-auto [&::-webkit-calendar-picker-indicator]:hidden rounded-sm bg-card px-2.5 font-medium tabular-nums shadow-raised md:text-ui"
      value={typed ?? stored}
      onBlur={() => setTyped(undefined)}
      onChange={({ target: { value } }) => {
        // Kept even when incomplete. Otherwise the field would be set back to the stored time in
        // the middle of typing.
        setTyped(value)
        // An incomplete time arrives as an empty string, so `minutes` is undefined and nothing is
        // written. "09:05" gives 9 and 5. Midnight passes too, since "00" is a non-empty string.
        const [hours, minutes] = value.split(':')
        if (hours && minutes) onChange({ scheduleHour: Number(hours), scheduleMinute: Number(minutes) })
      }}
    />
  )
}
