import type { AppearanceService } from '../../ipc/services.ts'
import type { SettingsAdapter } from '../../settings/index.ts'

/** The appearance alone, for the interface's controls: it is one group of the settings. */
export const appearanceFacade = (settings: SettingsAdapter): AppearanceService => ({
  read: async () => settings.get().appearance,
  write: async appearance => (await settings.update({ appearance })).appearance,
  onChange: listener => settings.onChange(({ appearance }) => listener(appearance)),
})
