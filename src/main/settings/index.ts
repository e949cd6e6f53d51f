export { createSettingsAdapter, type SettingsAdapter } from './settings-adapter.ts'
export { AppearanceSchema, SettingsPatchSchema } from './settings-patch.ts'
export { SettingsStore } from './settings-store.ts'
