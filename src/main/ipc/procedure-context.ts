import type { SecretStatus } from '../../shared/accounts.ts'
import { uuidv7 } from '../../shared/identifiers.ts'
import type { LogFields } from '../log/index.ts'
import type { SettingsAdapter } from '../settings/index.ts'
import type { Services } from './services.ts'

export interface AccountSession {
  readonly user: { readonly email: string }
}

export interface Auth {
  /** Null in every build without accounts. */
  accountSession(): AccountSession | null
  bearerToken(): Promise<string | null>
  byoKey(): Promise<SecretStatus>
}

export type FeatureFlag = 'passwords' | 'evals' | 'fixtures'
export interface FeatureFlags {
  enabled(name: FeatureFlag): boolean
  all(): Record<FeatureFlag, boolean>
}

/** Writes to the local log; nothing leaves the machine. */
export interface Telemetry {
  event(name: string, fields?: LogFields): void
  mintErrorId(): string
}

/** What the procedures work with. The runtime offers all of it. */
export interface Collaborators {
  readonly auth: Auth
  readonly settings: SettingsAdapter
  readonly flags: FeatureFlags
  readonly telemetry: Telemetry
  readonly services: Services
}

/** What one call of a procedure knows. */
export interface ProcedureContext extends Collaborators {
  readonly source: string
  readonly requestId: string
  /** The address of the page that asks. */
  readonly senderFrameUrl: string
  readonly user: AccountSession['user'] | null
}

export type ContextFactory = (caller: { senderFrameUrl: string; requestId?: string }) => ProcedureContext

export function createContextFactory(collaborators: Collaborators): ContextFactory {
  return ({ senderFrameUrl, requestId = uuidv7() }) => ({
    ...collaborators,
    source: 'ipc',
    requestId,
    senderFrameUrl,
    user: collaborators.auth.accountSession()?.user ?? null,
  })
}
