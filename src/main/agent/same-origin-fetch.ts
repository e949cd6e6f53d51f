import { once } from 'node:events'
import { trustSystemCertificates } from './system-certificates.ts'

const MAX_REDIRECTS = 5
const REDIRECTS = [301, 302, 307, 308]

/** The codes of a certificate that was signed by somebody whom Node.js does not know. */
const UNKNOWN_SIGNER = /SELF_SIGNED|^UNABLE_TO_/

/**
 * A fetch for requests that carry a key: it goes wherever its own origin sends it, with the same request, and nowhere
 * else. A redirect to a stranger is the answer, which then counts as failed.
 */
export async function sameOriginFetch(address: string, init?: RequestInit): Promise<Response> {
  let url = new URL(address)
  for (let redirects = 0; ; redirects++) {
    const response = await fetchAsTrusted(url, { ...init, redirect: 'manual' })
    const location = REDIRECTS.includes(response.status) && response.headers.get('location')
    if (!location || redirects === MAX_REDIRECTS) return response
    const next = new URL(location, url)
    if (next.origin !== url.origin) return response
    await response.body?.cancel()
    url = next
  }
}

/** Sends a request once more, with the system's certificates, where Node.js does not know the one that it met. */
async function fetchAsTrusted(url: URL, init: RequestInit): Promise<Response> {
  try {
    return await fetch(url, init)
  } catch (error) {
    const { code } = ((error as Error).cause ?? {}) as { code?: unknown }
    if (!UNKNOWN_SIGNER.test(String(code))) throw error
    const { signal } = init
    await Promise.race([trustSystemCertificates(), ...(signal ? [once(signal, 'abort')] : [])])
    return fetch(url, init)
  }
}
