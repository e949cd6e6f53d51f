export { createSettingsAdapter, type SettingsAdapter } from './settings-adapter.ts'
export { applyChange } from './settings-change.ts'
export { AppearanceSchema, SettingsPatchSchema } from './settings-patch.ts'
export { SettingsStore } from './settings-store.ts'
