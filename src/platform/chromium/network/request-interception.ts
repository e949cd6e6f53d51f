import type { Protocol } from 'devtools-protocol'
import type { InternalPages } from '../dialogs/internal-pages.ts'
import type { Engine } from '../engines/engine.ts'
import type { AppScheme } from './app-scheme.ts'

type Paused = Protocol.Fetch.RequestPausedEvent
type Reason = Protocol.Network.ErrorReason
type Headers = Record<string, string>

/** Who decides about the documents of one page and its frames. */
export interface NavigationGate {
  /** Asked before anything is fetched, and again for each redirect. */
  mayLoad(to: { url: string; method: string; frameId: string; redirected: boolean }): boolean
  /** Told before the engine shows its error page. */
  documentFailed(failure: { url: string; frameId: string; reason: Reason }): void
}

const INTERNAL_PAGE_HEADERS = { 'content-type': 'text/html; charset=utf-8' }

/**
 * Intercepts an engine's requests: serves the interface and the internal pages, and loads no document that its page's
 * navigation rule did not allow. It is enabled for the engine as a whole, because interception for each page would miss
 * workers and pages that have only just been created.
 */
export async function interceptRequests(
  engine: Engine,
  internalPages: InternalPages,
  gateOf: (frameId: string) => Promise<NavigationGate | undefined>,
  scheme: AppScheme | undefined,
): Promise<void> {
  const pass = (requestId: string) => engine.send('Fetch.continueRequest', { requestId })
  const refuse = (requestId: string, errorReason: Reason) =>
    engine.send('Fetch.failRequest', { requestId, errorReason })
  const fulfil = (requestId: string, responseCode: number, headers: Headers, body: string) =>
    engine.send('Fetch.fulfillRequest', {
      requestId,
      responseCode,
      responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
      body,
    })

  const beforeRequest = async (paused: Paused) => {
    const { requestId, frameId } = paused
    const { url, method } = paused.request
    let gate: NavigationGate | undefined
    if (paused.resourceType === 'Document') {
      // Internal pages come first: finding a frame's page may have to wait for a page that hangs.
      const document = internalPages.documentAt(url)
      if (document !== null) return fulfil(requestId, 200, INTERNAL_PAGE_HEADERS, base64(document))
      gate = await gateOf(frameId)
      // Any other reason than "aborted" would put an error page in the page's place.
      const redirected = paused.redirectedRequestId !== undefined
      if (!gate?.mayLoad({ url, method, frameId, redirected })) return refuse(requestId, 'Aborted')
    }
    if (!scheme || !url.startsWith('https://app/')) return pass(requestId)
    const answer = await scheme.answer(method, url)
    if (answer) return fulfil(requestId, answer.status, answer.headers, base64(answer.body))
    gate?.documentFailed({ url, frameId, reason: 'Failed' })
    return refuse(requestId, 'Failed')
  }

  const afterResponse = async (paused: Paused) => {
    const { requestId, frameId, responseErrorReason: reason } = paused
    const { url, method } = paused.request
    if (reason) {
      if (reason !== 'Aborted') (await gateOf(frameId))?.documentFailed({ url, frameId, reason })
      return pass(requestId)
    }
    const headers: Headers = {}
    for (const { name, value } of paused.responseHeaders ?? []) headers[name.toLowerCase()] = value
    const status = paused.responseStatusCode ?? 200
    if (status >= 300 && status < 400 && headers.location) {
      // A redirect to another scheme makes no request that could be intercepted, so it is refused here.
      const next = URL.canParse(headers.location, url) ? new URL(headers.location, url).href : url
      if (isHttp(next)) return pass(requestId)
      ;(await gateOf(frameId))?.mayLoad({ url: next, method, frameId, redirected: true })
      return refuse(requestId, 'Aborted')
    }
    const change = scheme?.changeFor(url)
    if (!change) return pass(requestId)
    // Continuing with other headers would leave the old content policy in force.
    const { body, base64Encoded } = await engine.send('Fetch.getResponseBody', { requestId })
    // What we fulfil no longer counts as coming from this machine, so the page would be refused its socket to the server.
    const { origin } = new URL(url)
    const granting = engine.send('Browser.grantPermissions', { origin, permissions: ['loopbackNetwork'] })
    await granting.catch(() => {}) // An older engine has no such permission, and needs none.
    return fulfil(requestId, status, change(headers), base64Encoded ? body : base64(body))
  }

  engine.on('Fetch.requestPaused', paused => {
    const answered = paused.responseStatusCode !== undefined || paused.responseErrorReason !== undefined
    // Fails when the page has navigated away meanwhile and the engine has dropped the request.
    ;(answered ? afterResponse(paused) : beforeRequest(paused)).catch(() => {})
  })
  // Declines HTTP authentication, so that the site's own 401 page shows and not the engine's login prompt.
  engine.on('Fetch.authRequired', ({ requestId }) => {
    const authChallengeResponse = { response: 'CancelAuth' } as const
    // Fails only when the engine has dropped the request meanwhile.
    engine.send('Fetch.continueWithAuth', { requestId, authChallengeResponse }).catch(() => {})
  })
  await engine.send('Fetch.enable', {
    handleAuthRequests: true,
    patterns: [
      ...(scheme ? [{ urlPattern: 'https://app/*' }] : []),
      { resourceType: 'Document', requestStage: 'Request' },
      { resourceType: 'Document', requestStage: 'Response' },
    ],
  })
}

export const isHttp = (url: string) => /^https?:/.test(url)

const base64 = (body: string | Uint8Array) => Buffer.from(body).toString('base64')
