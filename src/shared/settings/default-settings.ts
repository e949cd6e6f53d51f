import type { AgentSettings, Appearance, IpcSettings } from './settings.ts'

/** What the interface draws before the settings arrive, and what a new settings file holds. */
export const DEFAULT_APPEARANCE: Appearance = {
  scheme: 'light',
  accent: { hue: 28, saturation: 0.3191, lightness: 0.9078, tint: 0.3 },
  radiance: 0.2,
  texture: { type: 'dots', step: 2 },
}

const DEFAULT_FILE_EDIT_TRUST = 'auto-reversible'

export const DEFAULT_AGENT: AgentSettings = {
  approvalPolicy: 'on-request',
  attendedByDefault: true,
  sandbox: true,
  fileEdits: DEFAULT_FILE_EDIT_TRUST,
  networkMode: 'ask-unrestricted',
  webEnabledByDefault: true,
  instructions: '',
}

export const DEFAULT_SETTINGS: IpcSettings = {
  version: 1,
  appearance: DEFAULT_APPEARANCE,
  privacy: { mode: 'private', crashReports: false, usageMetrics: false },
  model: { tier: 'auto', effort: 'high' },
  agent: DEFAULT_AGENT,
  updates: { ring: 'stable', autoInstall: true },
  notifications: { turnCompleted: true, approvalRequested: true, sound: false },
  onboardingCompletedAt: null,
}
