import { useState } from 'react'
import type { SettingsPatch } from '../../../../shared/settings/settings.ts'
import { useAppSettings } from '../../../foundation/settings/index.ts'

/** The groups that the settings mirror keeps. A change shows at once, and is taken back when it cannot be saved. */
export function useMirroredSettings() {
  const { settings, error, update } = useAppSettings()
  const [writeError, setWriteError] = useState<unknown>()
  return {
    settings,
    // The mirror's error may also be that of a read, which is no failed change.
    failed: error === writeError,
    save: (patch: SettingsPatch): void => void update(patch).catch(setWriteError),
  }
}
