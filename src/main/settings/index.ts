export { createSettingsAdapter, type SettingsAdapter } from './settings-adapter.ts'
export type { SettingsDocument } from './settings-document.ts'
export { AppearanceSchema, SettingsPatchSchema } from './settings-patch.ts'
export { SettingsStore } from './settings-store.ts'
