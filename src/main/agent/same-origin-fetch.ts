const MAX_REDIRECTS = 5
const REDIRECTS = [301, 302, 307, 308]

/**
 * A fetch for requests that carry a key: it goes wherever its own origin sends it, with the same request, and nowhere
 * else. A redirect to a stranger is the answer, which then counts as failed.
 */
export async function sameOriginFetch(address: string, init?: RequestInit): Promise<Response> {
  let url = new URL(address)
  for (let redirects = 0; ; redirects++) {
    const response = await fetch(url, { ...init, redirect: 'manual' })
    const location = REDIRECTS.includes(response.status) && response.headers.get('location')
    if (!location || redirects === MAX_REDIRECTS) return response
    const next = new URL(location, url)
    if (next.origin !== url.origin) return response
    await response.body?.cancel()
    url = next
  }
}
