import type { ReleaseChannel } from './settings/settings.ts'

export interface AppInfo {
  appName: string
  version: string
  channel: ReleaseChannel
  platform: string
  arch: string
  shellVersion: string
  engineVersion: string
  runtimeVersion: string
  packaged: boolean
  locale: string
}

/** Whether the agent runtime answers; the interface shows a banner while it does not. */
export interface RuntimeHealth {
  state: 'starting' | 'healthy' | 'failed'
  message: string | null
}

/** Why the person's data cannot be used as usual, and what a restart can do about it. */
export interface StorageNotice {
  message: string
  remedy: 'try-again' | 'open-read-only'
}

export type RuntimeName = 'agentd' | 'office' | 'browser-cli'
export interface RuntimeStatus {
  name: RuntimeName
  state: 'ready' | 'absent'
  version: string | null
  bytes: number
  verified: { sha256: boolean; codesign: boolean; spctl: boolean }
  message: string | null
}

/** Whether this machine can render office files to page previews. */
export interface DocumentEngineStatus {
  available: boolean
  missing: ('LibreOffice' | 'Poppler')[]
}

export type UpdatePhase =
  | 'idle'
  | 'checking'
  | 'available'
  | 'downloading'
  | 'downloaded'
  | 'blocked_by_work'
  | 'installing'
  | 'not_available'
  | 'error'
export interface UpdateState {
  phase: UpdatePhase
  version?: string
  detail?: string
  /** Names the work in flight that a restart would cut short. */
  busyReason?: string | null
}
