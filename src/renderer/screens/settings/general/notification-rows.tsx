/*
 * Presents two stored notification flags as one choice of three, with a switch for the sound below
 * it. The stored flags are turned into a mode for display, and a chosen mode is turned back into
 * flags for saving.
 */
import type { IpcSettings } from '../../../../shared/settings/settings.ts'
import { COPY } from '../../../foundation/copy/index.ts'
import { SegmentedControl } from '../../../foundation/kit/choices/segmented-control.tsx'
import { SettingsRow } from '../../../foundation/kit/sections/settings-row.tsx'
import { SwitchRow } from './switch-row.tsx'

const { rows, notificationOptions } = COPY.customize.sections.settings

type Flags = IpcSettings['notifications']
type Mode = (typeof notificationOptions)[number]['value']

/**
 * A completed turn decides first, so the mode is 'all' even if approvalRequested is false.
 */
function notificationMode({ turnCompleted, approvalRequested }: Flags): Mode {
  if (turnCompleted) return 'all'
  return approvalRequested ? 'needed' : 'off'
}

/**
 * The mode 'needed' gives approvalRequested true and turnCompleted false. Sound is left out, so a
 * change of mode does not touch that choice.
 */
const notificationFlags = (mode: Mode) => ({
  approvalRequested: mode !== 'off',
  turnCompleted: mode === 'all',
})

interface NotificationRowsProps {
  flags: Flags
  onChange: (change: Partial<Flags>) => void
}

/**
 * With the mode 'off' the sound switch is disabled but still shows its stored value.
 */
export function NotificationRows({ flags, onChange }: NotificationRowsProps) {
  const mode = notificationMode(flags)
  return (
    <>
      <SettingsRow
        {...rows.notifications}
        control={
          <SegmentedControl
            label={rows.notifications.title}
            value={mode}
            options={notificationOptions}
            onChange={chosen => onChange(notificationFlags(chosen))}
          />
        }
      />
      <SwitchRow
        {...rows.notificationSound}
        checked={flags.sound}
        disabled={mode === 'off'}
        onChange={sound => onChange({ sound })}
      />
    </>
  )
}
