import type { PendingRemoteDeletion } from '../../../shared/files.ts'
import type { ManagedAccountStore } from '../../agent/account/managed-account-store.ts'
import type { SealedEnvelope } from '../../agent/secrets/sealed-envelope.ts'
import type { LoadConnectors } from '../../connectors/index.ts'
import { createLogger } from '../../log/index.ts'
import {
  completePendingRemoteDeletion,
  readPendingRemoteDeletion,
  writePendingRemoteDeletion,
} from './pending-remote-deletion.ts'

const log = createLogger('runtime')

/** Has the account service delete what it keeps of the person. What it does not delete is tried again at each start. */
export class RemoteDeletion {
  readonly #root: string
  readonly #account: ManagedAccountStore
  readonly #connectors: LoadConnectors

  constructor(root: string, account: ManagedAccountStore, connectors: LoadConnectors) {
    this.#root = root
    this.#account = account
    this.#connectors = connectors
  }

  /** Returns whether nothing is left. */
  async request(): Promise<boolean> {
    const session = await this.#account.sealedSession()
    if (!session || !this.#account.configured) return true
    const { cloud } = await this.#connectors()
    const stillConnected = await cloud.disconnectAll()
    const undeleted = await this.#deleteAccount(session)
    // A deleted account takes its connections with it.
    if (undeleted.length === 0) return true
    const remaining = [...stillConnected, ...undeleted]
    await writePendingRemoteDeletion(this.#root, { requestedAt: Date.now(), remaining, session })
    return false
  }

  /** Ends no cloud connection by itself: those that can be reached now belong to whoever has signed in since. */
  async retry(): Promise<void> {
    const outcome = await completePendingRemoteDeletion(this.#root, session => this.#deleteAccount(session))
    if (outcome === 'completed') log.info('data.purge_remote_completed')
    if (outcome === 'abandoned') log.warn('data.purge_remote_retry_retired')
  }

  async pending(): Promise<PendingRemoteDeletion | null> {
    const pending = await readPendingRemoteDeletion(this.#root)
    return pending && { requestedAt: pending.requestedAt, remaining: pending.remaining }
  }

  async #deleteAccount(session: SealedEnvelope): Promise<string[]> {
    const request = { method: 'POST', body: '{}' }
    try {
      const answer = await this.#account.serviceFetchWithSession(session, '/api/account/delete', request)
      // A session that leads nowhere any more has no account behind it.
      if (answer.ok || answer.status === 401) return []
    } catch {
      // A service that is out of reach has deleted nothing, and a session that cannot be opened asked for nothing.
    }
    return ['account']
  }
}
