/*
 * Switches between a single button, while no limits are engaged, and a group with a time selector,
 * a spend selector and a remove button. It holds no state: the values and the engaged flag live in
 * the task choices, and the limits go into the created task only while that flag is set.
 */
import { Gauge, X } from 'lucide-react'
import { formatMissionTimeChoice } from '../../conversation/mission/mission-text.ts'
import { COPY } from '../../foundation/copy/index.ts'
import { formatMicroUsd } from '../../foundation/format/index.ts'
import { Button } from '../../foundation/kit/buttons/button.tsx'
import { IconButton } from '../../foundation/kit/buttons/icon-button.tsx'
import { IconTooltip } from '../../foundation/kit/popups/tooltip.tsx'
import { returnToMessageField } from '../../foundation/message-field.ts'
import { MISSION_SPEND_CHOICES_MICRO_USD, MISSION_TIME_CHOICES_MS } from '../../foundation/settings/index.ts'
import { ComposerSelect } from '../../workspace/composer/composer-select.tsx'
import type { TaskChoices } from './use-task-choices.ts'

/**
 * Built from the same lists against which `useTaskChoices` checks stored limits, so the selected
 * value is always among the options.
 */
const TIMES = MISSION_TIME_CHOICES_MS.map(value => ({ value, label: formatMissionTimeChoice(value) }))
const SPENDS = MISSION_SPEND_CHOICES_MICRO_USD.map(value => ({ value, label: formatMicroUsd(value) }))

/** Limits on time and spend, which make the task a mission. */
export function TaskLimitsChips({ choices, disabled }: { choices: TaskChoices; disabled: boolean }) {
  const { limits, setLimits, limitsEngaged, setLimitsEngaged } = choices
  // Serves both directions. Either way the pressed button unmounts, and without the last call
  // keyboard focus would be lost with it.
  function engage(engaged: boolean): void {
    setLimitsEngaged(engaged)
    // The button that was pressed goes.
    returnToMessageField()
  }
  // Only the flag decides what is shown. The limits keep their values when removed, so adding them
  // again brings back the last choice.
  if (!limitsEngaged) {
    return (
      <IconTooltip label={COPY.mission.limitsHint}>
        <Button variant="ghost" size="sm" disabled={disabled} onClick={() => engage(true)}>
          <Gauge />
          {COPY.mission.limits}
        </Button>
      </IconTooltip>
    )
  }
  // Each selector spreads the current limits before its own field, because `setLimits` replaces
  // the stored object as a whole.
  return (
    <fieldset aria-label={COPY.mission.cardLabel} className="flex items-center rounded-sm bg-muted pl-2">
      <Gauge className="mr-0.5 size-4" />
      <ComposerSelect
        label={COPY.mission.timeLabel}
        value={limits.activeTimeLimitMs}
        choices={TIMES}
        disabled={disabled}
        onChange={activeTimeLimitMs => setLimits({ ...limits, activeTimeLimitMs })}
      />
      <ComposerSelect
        label={COPY.mission.spendLabel}
        value={limits.spendCapMicroUsd}
        choices={SPENDS}
        disabled={disabled}
        onChange={spendCapMicroUsd => setLimits({ ...limits, spendCapMicroUsd })}
      />
      <IconButton label={COPY.mission.remove} disabled={disabled} onClick={() => engage(false)}>
        <X className="size-3.5" />
      </IconButton>
    </fieldset>
  )
}
