/*
 * Offers the assistant profiles as a radio group. It keeps no choice of its own: the parent passes
 * the chosen profile, the group works with its id, and a picked id is turned back into a whole
 * profile before it goes to onChange.
 */
import { Hammer, Inbox, Telescope } from 'lucide-react'
import {
  ASSISTANT_PROFILES,
  type AssistantProfile,
  assistantProfile,
} from '../../../shared/tasks/assistant-profiles.ts'
import { Radio, RadioDot, RadioGroup } from '../../foundation/kit/choices/radio.tsx'

/**
 * The keys are profile ids. A new profile needs an entry here, as React cannot render an undefined
 * Icon.
 */
const ICONS = { research: Telescope, inbox: Inbox, build: Hammer }

interface StartingPointsProps {
  value: AssistantProfile
  onChange: (profile: AssistantProfile) => void
}

/**
 * When the lookup finds no profile for an id, onChange gets the current one again, so the parent
 * never has to handle a missing profile.
 */
export function StartingPoints({ value, onChange }: StartingPointsProps) {
  return (
    <RadioGroup
      aria-label="Start with"
      value={value.id}
      onValueChange={id => onChange(assistantProfile(id) ?? value)}
      className="flex flex-col gap-1"
    >
      {ASSISTANT_PROFILES.map(({ id, label, description }) => {
        const Icon = ICONS[id]
        return (
          <Radio
            key={id}
            value={id}
            className="flex items-center gap-3 rounded-lg py-2.5 pr-4 pl-3 transition-colors hover:bg-muted data-checked:bg-accent"
          >
            <span className="grid size-9 place-items-center rounded-md bg-segment text-muted-foreground shadow-raised group-data-checked/radio:text-primary">
              <Icon className="size-4.5" />
            </span>
            <span className="flex-1">
              <span className="block font-medium">{label}</span>
              <span className="block text-muted-foreground text-ui">{description}</span>
            </span>
            <RadioDot />
          </Radio>
        )
      })}
    </RadioGroup>
  )
}
