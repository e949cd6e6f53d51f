/*
 * Talks to the account service about a person's cloud connections and holds the answers in memory.
 * Reads of status and tokens start at #cacheOfSession, which gives the cache of the present
 * session or a new one; what is fresh is served from it, the rest is fetched. Requests go through
 * #call, which turns failures into ConnectorErrors. beginConnect and disconnect change what
 * exists, so they drop the remembered status, and disconnect drops the token too.
 */
import * as z from 'zod'
import { BRAND, CONSENT_HOSTS } from '../../../shared/brand.ts'
import {
  CLOUD_PROVIDER_IDS,
  type CloudConnections,
  type CloudProviderId,
} from '../../../shared/connections.ts'
import { errMessage } from '../../../shared/err-message.ts'
import { isRecord } from '../../../shared/is-record.ts'
import type { ManagedAccountStore } from '../../agent/account/managed-account-store.ts'
import { redactString } from '../../log/index.ts'
import { ConnectorError } from '../connector-error.ts'

const STATUS_TTL_MS = 10_000
const TOKEN_EXPIRY_MARGIN_MS = 60_000
const DEFAULT_TOKEN_TTL_MS = 300_000
const NO_SERVICE = `This build has no ${BRAND.name} account service.`

/**
 * An unknown provider makes the entry invalid, and it is dropped when the answer is read. A bad
 * label or date does not cost the entry: they become null and 0.
 */
const cloudConnection = z.object({
  provider: z.enum(CLOUD_PROVIDER_IDS),
  accountLabel: z.string().nullable().catch(null),
  connectedAt: z.number().catch(0),
})
type CloudConnection = z.infer<typeof cloudConnection>

/** What is remembered of one account session. */
interface Cache {
  session: string | undefined
  /** Replaced, not emptied, to forget it: a read that is still under way then stores its old answer nowhere. */
  status: { summary?: CloudConnections; readAt?: number }
  tokens: Map<CloudProviderId, { token: string; expiresAt: number }>
}

/**
 * The person consents to a provider in their browser, and the account service keeps the grant. This client asks it
 * which connections exist, and for a short-lived access token when one is needed. Nothing of either is stored.
 */
export class CloudConnectClient {
  readonly #account: ManagedAccountStore
  #cache: Cache | undefined

  constructor({ account }: { account: ManagedAccountStore }) {
    this.#account = account
  }

  get available(): boolean {
    return this.#account.configured
  }

  /** The address of the consent page, to be opened in the person's browser. */
  async beginConnect(provider: CloudProviderId): Promise<string> {
    const { url } = await this.#post('/api/connect/session', provider)
    if (typeof url !== 'string' || !URL.canParse(url)) {
      throw new ConnectorError('CLOUD_BAD_RESPONSE', 'The account service returned an invalid consent URL.')
    }
    const { origin, href } = new URL(url)
    // The origin settles scheme, host and port. It leaves out a user name, and for a blob URL it
    // is that of the inner address, so the href has to begin with the origin and a slash as well.
    if (!CONSENT_HOSTS.some(host => origin === `https://${host}` && href.startsWith(`${origin}/`))) {
      throw new ConnectorError('CLOUD_BAD_RESPONSE', 'The consent URL is not on an approved host.')
    }
    if (this.#cache) this.#cache.status = {}
    return href
  }

  async connections(): Promise<CloudConnection[]> {
    return (await this.#readSummary()).connections
  }

  async connection(provider: CloudProviderId): Promise<CloudConnection | null> {
    return (await this.connections()).find(connection => connection.provider === provider) ?? null
  }

  /** Never fails: a failure becomes the reason. */
  async summary(): Promise<CloudConnections> {
    try {
      return await this.#readSummary()
    } catch (error) {
      return { available: this.available, reason: errMessage(error), connections: [] }
    }
  }

  async token(provider: CloudProviderId): Promise<string> {
    const { tokens } = await this.#cacheOfSession()
    const cached = tokens.get(provider)
    // A token with 61 seconds left is reused, one with exactly 60 is not, so the caller has time
    // to use it. A newly fetched one is returned however short its life, but is then not reused.
    if (cached && cached.expiresAt - Date.now() > TOKEN_EXPIRY_MARGIN_MS) return cached.token
    tokens.delete(provider)
    const { accessToken: token, expiresAtMs } = await this.#post('/api/connect/token', provider)
    if (typeof token !== 'string' || token === '') {
      throw new ConnectorError('CLOUD_BAD_RESPONSE', 'The account service returned no access token.')
    }
    // A missing expiry, or one already past by this machine's clock, counts as 5 minutes from now.
    const isDated = typeof expiresAtMs === 'number' && expiresAtMs > Date.now()
    tokens.set(provider, { token, expiresAt: isDated ? expiresAtMs : Date.now() + DEFAULT_TOKEN_TTL_MS })
    return token
  }

  evictToken(provider: CloudProviderId): void {
    this.#cache?.tokens.delete(provider)
  }

  async disconnect(provider: CloudProviderId): Promise<void> {
    // Comes first: if the request fails, token and status stay remembered, as the connection may
    // still exist.
    await this.#post('/api/connect/disconnect', provider)
    this.evictToken(provider)
    if (this.#cache) this.#cache.status = {}
  }

  /** Ends every connection, one after the other. Returns the providers that may still have one. */
  async disconnectAll(): Promise<CloudProviderId[]> {
    const remaining: CloudProviderId[] = []
    for (const provider of CLOUD_PROVIDER_IDS) {
      try {
        // A failure to learn whether there is a connection also counts as one that may remain; the
        // loop then goes on with the next provider.
        if (await this.connection(provider)) await this.disconnect(provider)
      } catch {
        remaining.push(provider)
      }
    }
    return remaining
  }

  async #readSummary(): Promise<CloudConnections> {
    const { status } = await this.#cacheOfSession()
    // Taken before the request, so the time spent waiting counts towards the age of the answer. It
    // is served for less than 10 seconds.
    const readAt = Date.now()
    if (status.summary && readAt - (status.readAt ?? 0) < STATUS_TTL_MS) return status.summary
    const answer = await this.#call(() => this.#account.optionalSessionFetch('/api/connect/status'))
    const available = answer.available !== false
    const entries: unknown[] = Array.isArray(answer.connections) ? answer.connections : []
    const summary = {
      available,
      ...(!available && typeof answer.reason === 'string' && { reason: answer.reason }),
      connections: entries.flatMap(entry => cloudConnection.safeParse(entry).data ?? []),
    }
    Object.assign(status, { summary, readAt })
    return summary
  }

  /** After a sign-out or a change of account, the last person's tokens must open nothing. */
  async #cacheOfSession(): Promise<Cache> {
    // The ciphertext stands for the session. Any new one starts a new cache, even if the person is
    // the same.
    const session = (await this.#account.sealedSession())?.ciphertext
    if (!this.#cache || this.#cache.session !== session)
      this.#cache = { session, status: {}, tokens: new Map() }
    return this.#cache
  }

  #post(route: string, provider: CloudProviderId): Promise<Record<string, unknown>> {
    const request = { method: 'POST', body: JSON.stringify({ provider }) }
    return this.#call(() => this.#account.serviceFetch(route, request))
  }

  async #call(send: () => Promise<Response>): Promise<Record<string, unknown>> {
    if (!this.available) throw new ConnectorError('CLOUD_UNAVAILABLE', NO_SERVICE)
    // Covers a send that rejects, such as one without a sign-in, whose own message is kept.
    const response = await send().catch(error => {
      const message = errMessage(error) || 'The account service could not be reached.'
      throw new ConnectorError('CLOUD_UNAVAILABLE', message)
    })
    // A body that is no JSON object becomes an empty record, so callers check the fields they
    // need, and a failed response still gets a message with its status.
    const parsed: unknown = await response.json().catch(() => null)
    const answer = isRecord(parsed) ? parsed : {}
    if (response.ok) return answer
    const { status } = response
    const told = isRecord(answer.error) && answer.error.message
    throw new ConnectorError(
      status === 404 ? 'CLOUD_NOT_CONNECTED' : 'CLOUD_REQUEST_FAILED',
      typeof told === 'string'
        ? redactString(told)
        : `The account service request failed with status ${status}.`,
    )
  }
}
