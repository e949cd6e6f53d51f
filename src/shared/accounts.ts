/** The state of a sealed key; the key itself never leaves the main process. */
export interface SecretStatus {
  /** "ready" has not been tried yet; "unavailable" cannot be opened on this machine. */
  state: 'absent' | 'ready' | 'validated' | 'rejected' | 'unavailable'
  envelopeVersion: 1
  lastValidatedAt: number | null
}

export interface AccountAllowance {
  allowanceMicroUsd: number
  spentMicroUsd: number
  remainingMicroUsd: number
  exhausted: boolean
}
export interface AccountStatus {
  state: 'not-configured' | 'signed-out' | 'unavailable' | 'signed-in'
  email: string | null
  allowance: AccountAllowance | null
  reason?: string
}

export interface SignInHandle {
  requestId: string
  pollSecret: string
  expiresInSeconds: number
}
export type SignInPollResult =
  { state: 'pending' } | { state: 'expired' } | { state: 'approved'; email: string }

export const NO_VOICE_KEY = 'Voice input needs an OpenAI API key. Add one in Settings.'

/** The longest recording that the provider takes. */
export const MAX_AUDIO_BYTES = 20 * 1024 * 1024

export interface TranscriptionInput {
  audio: Uint8Array
  mimeType: string
  durationMs: number
  signal?: AbortSignal
}
export interface TranscriptionResult {
  text: string
  model: string
  durationMs: number
}

export interface UsageTotals {
  microUsd: number
  inputTokens: number
  outputTokens: number
  cacheReadInputTokens: number
  cacheCreationInputTokens: number
  requests: number
}
export const NOTHING_USED: Readonly<UsageTotals> = Object.freeze({
  microUsd: 0,
  inputTokens: 0,
  outputTokens: 0,
  cacheReadInputTokens: 0,
  cacheCreationInputTokens: 0,
  requests: 0,
})
export interface UsageWindow {
  from: number
  to: number
  total: UsageTotals
  /** What the account's included allowance paid for. */
  included: UsageTotals
  ownKey: UsageTotals
  /** Per local day, as YYYY-MM-DD. */
  days: { day: string; microUsd: number; totalTokens: number }[]
  models: { model: string; microUsd: number; totalTokens: number; requests: number }[]
  /** When the first usage ever was recorded. */
  firstAt: number | null
}
