import { redactString } from '../../log/index.ts'
import { ConnectorError, ConnectorUnavailableError } from '../connector-error.ts'
import { isSendableToken, type SecretProvider } from '../credentials/secret-provider.ts'
import { fieldsOf, filledOrNull, listOf } from './answer-fields.ts'

const REQUEST_TIMEOUT_MS = 30_000
const MAX_RESPONSE_BYTES = 1024 * 1024
const REDIRECTS = [301, 302, 303, 307, 308]
const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '[::1]']

/** How one service is spoken to, and spoken of in failures. */
export interface CloudApi {
  providerName: string
  /** Begins every code of a failure, as in "SLACK_AUTH_FAILED". */
  errorPrefix: string
  apiBase: string
  /** Sent with every request. */
  headers?: Record<string, string>
  maxResponseBytes?: number
  /** Who is named for a bad base or a garbled answer, where that is not the provider: "Google" for Drive. */
  vendorName?: string
  invalidBaseCode?: string
  emptyTokenReason?: string
}

export interface CloudJsonClientOptions extends CloudApi {
  connectorId: string
  secrets: SecretProvider
  secretReference: string
  fetch?: typeof fetch
}

export interface CloudRequest {
  method?: string
  body?: string
  headers?: Record<string, string>
  signal?: AbortSignal
}

/**
 * The transport of all cloud connectors. The token goes to the one API origin and nowhere else, redirects included,
 * and is struck out of whatever comes back. Every exchange is bounded in time and size.
 */
export class CloudJsonClient {
  readonly #options: CloudJsonClientOptions
  readonly #vendor: string
  readonly #base: URL

  constructor(options: CloudJsonClientOptions) {
    this.#options = options
    this.#vendor = options.vendorName ?? options.providerName
    this.#base = normalizeApiBase(options.apiBase, this.#vendor, options.invalidBaseCode)
  }

  /** The parsed answer, null for an empty one. A path without a leading "/" is added to the base's own path. */
  request(path: string, init: CloudRequest = {}): Promise<unknown> {
    const { providerName, maxResponseBytes = MAX_RESPONSE_BYTES } = this.#options
    return this.#exchange(path, init, async (response, token) => {
      const bytes = await readUpTo(response, maxResponseBytes)
      if (!bytes) {
        const message = `${providerName} returned more than ${maxResponseBytes} bytes.`
        throw this.#failure(response, 'RESULT_TOO_LARGE', message)
      }
      const payload = parseAnswer(bytes, token)
      if (payload === undefined)
        throw this.#failure(response, 'BAD_RESPONSE', `${this.#vendor} returned a non-JSON response.`)
      if (!response.ok) throw this.#refusal(response, payload)
      return payload
    })
  }

  /** The bytes of a file; null when it has more than `maxBytes`. */
  download(path: string, maxBytes: number): Promise<Buffer | null> {
    return this.#exchange(path, {}, async (response, token) => {
      const bytes = await readUpTo(response, maxBytes)
      if (!response.ok) throw this.#refusal(response, bytes && parseAnswer(bytes, token))
      return bytes
    })
  }

  /** The answer is read inside the secret provider's callback, so that it hears of a rejected token. */
  async #exchange<T>(
    path: string,
    init: CloudRequest,
    receive: (response: Response, token: string) => Promise<T>,
  ): Promise<T> {
    const { providerName, secrets, secretReference, fetch: send = fetch } = this.#options
    const url = new URL(path, this.#base)
    if (url.origin !== this.#base.origin) {
      const message = `${providerName} requests must stay on the configured API origin.`
      throw new ConnectorError(`${this.#options.errorPrefix}_INVALID_URL`, message)
    }
    return secrets.withSecret(secretReference, async secret => {
      const token = this.#usable(secret.trim())
      const headers = new Headers({ Accept: 'application/json', ...this.#options.headers })
      headers.set('Authorization', `Bearer ${token}`)
      for (const [name, value] of Object.entries(init.headers ?? {})) headers.set(name, value)
      const signal = init.signal ?? AbortSignal.timeout(REQUEST_TIMEOUT_MS)
      // Not `redirect: 'error'`: with that, Node stops hearing the signal at the next garbage collection, and an answer
      // that stalls halfway is waited for without end.
      const response = await send(url, { ...init, headers, signal, redirect: 'manual' })
      if (!REDIRECTS.includes(response.status)) return receive(response, token)
      await response.body?.cancel()
      throw new Error(`${providerName} answered with a redirect, which is not followed.`)
    })
  }

  #usable(token: string): string {
    if (isSendableToken(token)) return token
    const { connectorId, emptyTokenReason = 'The connection token is empty.' } = this.#options
    throw new ConnectorUnavailableError(
      connectorId,
      token ? 'The connection token is malformed.' : emptyTokenReason,
    )
  }

  #refusal(response: Response, payload: unknown): ConnectorError {
    const { status } = response
    const message = `${this.#options.providerName} request failed with status ${status}: ${providerMessage(payload)}`
    return this.#failure(response, status === 401 ? 'AUTH_FAILED' : 'REQUEST_FAILED', message, status >= 500)
  }

  /** Unless the service has plainly refused, a write may have taken effect. */
  #failure({ headers }: Response, kind: string, message: string, mayHaveTakenEffect = true): ConnectorError {
    const wait = headers.get('Retry-After')
    const told = wait ? `${message}\nRetry-After: ${wait}` : message
    return new ConnectorError(`${this.#options.errorPrefix}_${kind}`, told, { mayHaveTakenEffect })
  }
}

function normalizeApiBase(raw: string, name: string, code = 'INVALID_CLOUD_API'): URL {
  const { protocol, hostname, origin, pathname } = new URL(raw)
  if (protocol !== 'https:' && !(protocol === 'http:' && LOOPBACK_HOSTS.includes(hostname))) {
    throw new ConnectorError(code, `${name} API base must use HTTPS.`)
  }
  return new URL(origin + pathname.replace(/\/?$/, '/'))
}

/** Null for a longer body, of which no more is fetched. */
async function readUpTo({ body }: Response, maxBytes: number): Promise<Buffer | null> {
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of body ?? []) {
    size += chunk.length
    if (size > maxBytes) return null
    chunks.push(chunk)
  }
  return Buffer.concat(chunks, size)
}

/** `undefined` for what is not JSON. A provider may quote the token, in a form that the redactor would not know. */
function parseAnswer(bytes: Buffer, token: string): unknown {
  if (bytes.length === 0) return null
  try {
    return JSON.parse(new TextDecoder().decode(bytes).replaceAll(token, '[redacted]'))
  } catch {
    return undefined
  }
}

/** Google nests its message, Notion and GitHub have it at the top, GraphQL in a list. */
function providerMessage(payload: unknown): string {
  const { error, message, errors } = fieldsOf(payload)
  const told =
    filledOrNull(fieldsOf(error).message) ??
    filledOrNull(message) ??
    filledOrNull(fieldsOf(listOf(errors)[0]).message)
  return told ? redactString(told) : 'Request failed.'
}
