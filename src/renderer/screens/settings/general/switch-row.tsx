/*
 * Joins a switch to a settings row, with the row's title as the accessible name of the switch; the
 * caller owns the checked state and has to pass the new value back in.
 */
import { Switch } from '../../../foundation/kit/choices/switch.tsx'
import { SettingsRow } from '../../../foundation/kit/sections/settings-row.tsx'

interface SwitchRowProps {
  title: string
  description: string
  checked: boolean
  disabled?: boolean
  onChange: (checked: boolean) => void
}

export function SwitchRow({ title, description, checked, disabled, onChange }: SwitchRowProps) {
  return (
    <SettingsRow
      title={title}
      description={description}
      control={<Switch aria-label={title} checked={checked} disabled={disabled} onCheckedChange={onChange} />}
    />
  )
}
