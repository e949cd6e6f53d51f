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
