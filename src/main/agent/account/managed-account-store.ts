import { join } from 'node:path'
import * as z from 'zod'
import type { Secrets } from '../../../platform/contract.ts'
import type {
  AccountAllowance,
  AccountStatus,
  SignInHandle,
  SignInPollResult,
} from '../../../shared/accounts.ts'
import { BRAND } from '../../../shared/brand.ts'
import type { CredentialProvider, ProviderCredential } from '../model/credentials.ts'
import { sameOriginFetch } from '../same-origin-fetch.ts'
import { openSecret, type SealedEnvelope, sealedEnvelope, sealSecret } from '../secrets/sealed-envelope.ts'
import { SecretFile } from '../secrets/secret-file.ts'

const TIMEOUT_MS = 15_000
/** Shorter, since a step of a task waits for it; for the guardian's judgement that step has only 12 seconds. */
const ALLOWANCE_TIMEOUT_MS = 5_000
const ALLOWANCE_TTL_MS = 60_000
const SESSION_UNREADABLE = 'This Mac could not read the stored session.'

const storedAccount = z.object({ version: z.literal(1), sessionToken: sealedEnvelope, email: z.string() })
type StoredAccount = z.infer<typeof storedAccount>

const startedSignIn = z.object({
  requestId: z.string(),
  pollSecret: z.string(),
  expiresInSeconds: z.number().catch(900),
})
const refusedSignIn = z.object({ error: z.object({ message: z.string() }) })
const polledSignIn = z
  .union([
    z.object({ state: z.literal('pending') }),
    z.object({ state: z.literal('approved'), sessionToken: z.string().min(1), email: z.string() }),
    z.object({ state: z.literal('expired') }),
  ])
  .catch({ state: 'expired' })
const reportedAllowance = z.object({
  allowanceMicroUsd: z.number().catch(0),
  spentMicroUsd: z.number().catch(0),
  remainingMicroUsd: z.number(),
  exhausted: z.boolean().catch(false),
}) satisfies z.ZodType<AccountAllowance>

/** What the service says of a session. Without an answer its allowance is null, which withholds nothing. */
interface Standing {
  allowance: AccountAllowance | null
  expired: boolean
}

type ServiceRequest = Pick<RequestInit, 'method' | 'body'>

export interface ManagedAccountOptions {
  folder: string
  secrets: Secrets
  /** Of the account service; empty in a build without one. */
  origin: string
}

/** The person's account with the maker. Its session lies sealed, and leaves only in requests to the account service. */
export class ManagedAccountStore implements CredentialProvider {
  readonly #secrets: Secrets
  readonly #origin: string
  readonly #file: SecretFile<StoredAccount>
  /** What the service last told, or null when it did not answer: so the next steps need not wait for it again. */
  #known: (Standing & { of: StoredAccount; at: number }) | undefined

  constructor({ folder, secrets, origin }: ManagedAccountOptions) {
    this.#secrets = secrets
    this.#origin = origin
    this.#file = new SecretFile(join(folder, 'account.json'), storedAccount)
  }

  get configured(): boolean {
    return this.#origin !== ''
  }

  async status(): Promise<AccountStatus> {
    const nobody = { email: null, allowance: null }
    if (!this.configured) {
      const reason = `This build has no ${BRAND.name} account service. Add your own API key in Settings.`
      return { state: 'not-configured', ...nobody, reason }
    }
    const account = await this.#file.read()
    if (!account) return { state: 'signed-out', ...nobody }
    const { email } = account
    const token = await openSecret(this.#secrets, account.sessionToken)
    if (!token) {
      return { state: 'unavailable', email, allowance: null, reason: `${SESSION_UNREADABLE} Sign in again.` }
    }
    const { allowance, expired } = await this.#currentStanding(account, token)
    if (expired) {
      return { state: 'unavailable', email, allowance, reason: 'Your sign-in has expired. Sign in again.' }
    }
    return { state: 'signed-in', email, allowance }
  }

  /** Has the service send the mail with the link. */
  async requestSignIn(email: string): Promise<SignInHandle> {
    const response = await this.#call('/api/auth/request', posting({ email }))
    const answer: unknown = await response.json().catch(() => null)
    if (!response.ok) {
      const { data } = refusedSignIn.safeParse(answer)
      throw new Error(data?.error.message || 'Sign-in could not be started. Try again in a moment.')
    }
    const { data: handle } = startedSignIn.safeParse(answer)
    return handle ?? unexpected()
  }

  /** Asks whether the link was opened, and keeps the session that comes with it. */
  async pollSignIn({ requestId, pollSecret }: SignInHandle): Promise<SignInPollResult> {
    const response = await this.#call('/api/auth/poll', posting({ requestId, pollSecret }))
    if (!response.ok) return { state: 'expired' }
    const answer = polledSignIn.parse(await response.json().catch(unexpected))
    if (answer.state !== 'approved') return answer
    const { sessionToken: token, email } = answer
    await this.#file.change(async () => {
      const sessionToken = await sealSecret(this.#secrets, token)
      if (!sessionToken) {
        throw new Error('This Mac could not store the session securely. Check Keychain access.')
      }
      return { version: 1, sessionToken, email }
    })
    return { state: 'approved', email }
  }

  signOut(): Promise<void> {
    return this.#file.remove()
  }

  invalidateAllowance(): void {
    this.#known = undefined
  }

  /** None once the allowance is spent or the session has expired, so that the person's own key takes over. */
  async getCredential(): Promise<ProviderCredential | null> {
    const account = this.configured ? await this.#file.read() : null
    const apiKey = account && (await openSecret(this.#secrets, account.sessionToken))
    if (!apiKey) return null
    const { allowance, expired } = await this.#currentStanding(account, apiKey)
    if (expired || allowance?.exhausted) return null
    return { apiKey, baseUrl: this.#origin, onSpent: () => this.#noteSpent(account) }
  }

  async serviceFetch(path: string, request?: ServiceRequest): Promise<Response> {
    const session = await this.sealedSession()
    if (!session) throw new Error(`Sign in to your ${BRAND.name} account first.`)
    return this.#callWith(session, `${SESSION_UNREADABLE} Sign in again.`, path, request)
  }

  /** For routes that work without an account; sends the session when there is one. */
  async optionalSessionFetch(path: string, request?: ServiceRequest): Promise<Response> {
    return (await this.sealedSession()) ? this.serviceFetch(path, request) : this.#call(path, request)
  }

  /** The sealed session, kept for a remote deletion that must be retried after the local data is gone. */
  async sealedSession(): Promise<SealedEnvelope | null> {
    return (await this.#file.read())?.sessionToken ?? null
  }

  serviceFetchWithSession(
    session: SealedEnvelope,
    path: string,
    request?: ServiceRequest,
  ): Promise<Response> {
    return this.#callWith(session, SESSION_UNREADABLE, path, request)
  }

  /** Falls back to what was last known when the service does not answer. */
  async #currentStanding(account: StoredAccount, token: string): Promise<Standing> {
    const known = this.#known?.of === account ? this.#known : undefined
    if (known && Date.now() - known.at < ALLOWANCE_TTL_MS) return known
    const standing = (await this.#fetchStanding(token)) ?? known ?? { allowance: null, expired: false }
    this.#known = { ...standing, of: account, at: Date.now() }
    return standing
  }

  async #fetchStanding(token: string): Promise<Standing | undefined> {
    try {
      const response = await this.#call('/api/account', {}, token, ALLOWANCE_TIMEOUT_MS)
      if (response.status === 401) return { allowance: null, expired: true }
      if (!response.ok) return undefined
      return { allowance: reportedAllowance.parse(await response.json()), expired: false }
    } catch {
      // A missing allowance blocks nothing: the service itself refuses requests that are not paid for.
      return undefined
    }
  }

  /** The service has refused a request that it would have had to pay for. */
  #noteSpent(account: StoredAccount): void {
    const { allowanceMicroUsd = 0, spentMicroUsd = 0 } = this.#known?.allowance ?? {}
    const allowance = { allowanceMicroUsd, spentMicroUsd, remainingMicroUsd: 0, exhausted: true }
    this.#known = { allowance, expired: false, of: account, at: Date.now() }
  }

  async #callWith(
    session: SealedEnvelope,
    unreadable: string,
    path: string,
    request?: ServiceRequest,
  ): Promise<Response> {
    const token = await openSecret(this.#secrets, session)
    if (!token) throw new Error(unreadable)
    return this.#call(path, request, token)
  }

  async #call(
    path: string,
    request: ServiceRequest = {},
    token?: string,
    timeoutMs = TIMEOUT_MS,
  ): Promise<Response> {
    if (!this.configured) throw new Error(`This build has no ${BRAND.name} account service configured.`)
    try {
      return await sameOriginFetch(`${this.#origin}${path}`, {
        ...request,
        headers: { 'content-type': 'application/json', ...(token && { 'x-api-key': token }) },
        signal: AbortSignal.timeout(timeoutMs),
      })
    } catch (error) {
      // Only the cause is kept: the error's own message can quote the header that holds the session.
      const { cause } = error as Error
      throw new Error('The account service could not be reached.', { cause })
    }
  }
}

/** A fixed sentence, because a parser's error would quote the response and with it the session. */
function unexpected(): never {
  throw new Error('The account service returned an unexpected response.')
}

const posting = (body: object): ServiceRequest => ({ method: 'POST', body: JSON.stringify(body) })
