import { now } from '../../../shared/identifiers.ts'
import type { GrantOffer, PresentedApproval } from '../../../shared/tasks/approvals.ts'
import { appendAudit, type DbHandle } from '../../db/index.ts'
import type { AgentLog } from '../agent-log.ts'

const APPROVAL_GRANT_TTL_MS = 30 * 60_000
const TASK_GRANT_TTL_MS = 60 * 60_000

interface Grant {
  threadId: string
  expiresAt: number
}
interface SingleUseGrant extends Grant {
  /** The held card that the person approved. */
  effectId: string
}

/** What the person has allowed beforehand. None of it outlives the application. */
export class ApprovalGrants {
  readonly #db: DbHandle
  readonly #log: AgentLog
  /** By thread and fingerprint. */
  readonly #singleUseGrants = new Map<string, SingleUseGrant>()
  /** By thread and the key of the offer. */
  readonly #taskGrants = new Map<string, Grant>()

  constructor(db: DbHandle, log: AgentLog) {
    this.#db = db
    this.#log = log
  }

  /** Lets the very action of a held card through, one time. */
  allowOnce({ threadId, fingerprint, requestId }: PresentedApproval): void {
    const grant = { threadId, effectId: requestId, expiresAt: now() + APPROVAL_GRANT_TTL_MS }
    this.#singleUseGrants.set(grantKey(threadId, fingerprint), grant)
  }

  /** Uses up the grant for this action, if there is one, and answers the id of the held card it came from. */
  spend(threadId: string, fingerprint: string): string | undefined {
    const key = grantKey(threadId, fingerprint)
    const grant = this.#singleUseGrants.get(key)
    this.#singleUseGrants.delete(key)
    return grant && now() < grant.expiresAt ? grant.effectId : undefined
  }

  dropSingleUse(threadId: string, isStillNeeded: (effectId: string) => boolean = () => false): void {
    for (const [key, grant] of this.#singleUseGrants) {
      if (grant.threadId === threadId && !isStillNeeded(grant.effectId)) this.#singleUseGrants.delete(key)
    }
  }

  allowForTask(threadId: string, { scope, key, label }: GrantOffer): void {
    const expiresAt = now() + TASK_GRANT_TTL_MS
    // Audited first: if the audit log cannot be written, the grant must not take effect.
    appendAudit(this.#db, {
      actor: 'user',
      kind: 'policy_change',
      decision: 'allow_session',
      threadId,
      subject: key,
      payload: { scope, label, expiresAt },
    })
    this.#taskGrants.set(grantKey(threadId, key), { threadId, expiresAt })
    this.#log({ event: 'task_grant_minted', threadId, grant: key })
  }

  covers(threadId: string, { key }: GrantOffer): boolean {
    const grant = this.#taskGrants.get(grantKey(threadId, key))
    if (!grant) return false
    if (now() < grant.expiresAt) return true
    this.#taskGrants.delete(grantKey(threadId, key))
    this.#log({ event: 'task_grant_expired', threadId, grant: key })
    return false
  }

  dropForTask(threadId: string, reason: string): void {
    const keys = [...this.#taskGrants].flatMap(([key, grant]) => (grant.threadId === threadId ? [key] : []))
    for (const key of keys) this.#taskGrants.delete(key)
    if (keys.length > 0) this.#log({ event: 'task_grants_cleared', threadId, reason, count: keys.length })
  }
}

const grantKey = (threadId: string, key: string): string => `${threadId}\0${key}`
