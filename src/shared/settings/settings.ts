import type { ApprovalPolicy, FileEditTrust, NetworkMode } from '../daemon/threads.ts'

/** The interface's view of the person's settings; the stored document keeps another shape. */
export interface IpcSettings {
  version: 1
  appearance: Appearance
  privacy: { mode: 'private' | 'shared'; crashReports: boolean; usageMetrics: boolean }
  model: { tier: 'lite' | 'auto' | 'pro'; effort: 'low' | 'medium' | 'high' | 'xhigh' }
  agent: AgentSettings
  updates: { ring: UpdateRing; autoInstall: boolean }
  notifications: { turnCompleted: boolean; approvalRequested: boolean; sound: boolean }
  /** When the first run was finished; null until then. */
  onboardingCompletedAt: number | null
}

export type UpdateRing = 'stable' | 'beta' | 'canary'
export type ReleaseChannel = UpdateRing | 'dev'

export interface Appearance {
  scheme: 'light' | 'dark' | 'system'
  /** The hue in degrees, the rest as fractions of 1. */
  accent: { hue: number; saturation: number; lightness: number; tint: number }
  radiance: number
  texture: { type: 'dots'; step: number }
}

export interface AgentSettings {
  approvalPolicy: ApprovalPolicy
  attendedByDefault: boolean
  /** When false, tools do not run at all; nothing ever runs unconfined. */
  sandbox: boolean
  fileEdits: FileEditTrust
  networkMode: NetworkMode
  webEnabledByDefault: boolean
  /** The person's standing instructions for every new task. */
  instructions: string
}

/** A change of settings. An appearance is replaced whole; of the other groups only what is named changes. */
export interface SettingsPatch {
  appearance?: Appearance
  privacy?: Partial<IpcSettings['privacy']>
  model?: Partial<IpcSettings['model']>
  agent?: Partial<AgentSettings>
  updates?: Partial<IpcSettings['updates']>
  notifications?: Partial<IpcSettings['notifications']>
  onboardingCompletedAt?: number | null
}
