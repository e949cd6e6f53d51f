import type { Protocol } from 'devtools-protocol'
import type { OwnPages } from '../dialogs/internal-pages.ts'
import type { Engine } from '../engines/engine.ts'
import type { AppScheme } from './app-scheme.ts'

type Paused = Protocol.Fetch.RequestPausedEvent
type Reason = Protocol.Network.ErrorReason
type Headers = Record<string, string>

/** Who decides about the documents of one page and its frames. */
export interface DocumentGate {
  /** Asked before anything is fetched, and again for each redirect. */
  mayLoad(to: { url: string; frameId: string; redirected: boolean }): boolean
  /** Told before the engine shows its error page. */
  documentFailed(failure: { url: string; frameId: string; reason: Reason }): void
}

const OWN_HEADERS = { 'content-type': 'text/html; charset=utf-8' }

/**
 * Stands between an engine and the network: serves the interface and the layer's own pages, and lets no document
 * load that nobody allowed. One interception on the engine as a whole also covers workers and pages that have just
 * been made; one for each page would miss them.
 */
export async function controlTraffic(
  engine: Engine,
  own: OwnPages,
  gateOf: (frameId: string) => Promise<DocumentGate | undefined>,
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
    let gate: DocumentGate | undefined
    if (paused.resourceType === 'Document') {
      // First of all: to find out whose document it is may take an answer of a page that hangs.
      const document = own.documentAt(url)
      if (document) return fulfil(requestId, 200, OWN_HEADERS, base64(await document))
      gate = await gateOf(frameId)
      // Any other reason than "aborted" would put an error page in the page's place.
      const redirected = paused.redirectedRequestId !== undefined
      if (!gate?.mayLoad({ url, frameId, redirected })) return refuse(requestId, 'Aborted')
    }
    if (!scheme || !url.startsWith('https://app/')) return pass(requestId)
    const answer = await scheme.answer(method, url)
    if (answer) return fulfil(requestId, answer.status, answer.headers, base64(answer.body))
    gate?.documentFailed({ url, frameId, reason: 'Failed' })
    return refuse(requestId, 'Failed')
  }

  const afterResponse = async (paused: Paused) => {
    const { requestId, frameId, responseErrorReason: reason } = paused
    const { url } = paused.request
    if (reason) {
      if (reason !== 'Aborted') (await gateOf(frameId))?.documentFailed({ url, frameId, reason })
      return pass(requestId)
    }
    const headers: Headers = {}
    for (const { name, value } of paused.responseHeaders ?? []) headers[name.toLowerCase()] = value
    const status = paused.responseStatusCode ?? 200
    if (status >= 300 && status < 400 && headers.location) {
      // A redirect out of the web never comes back as a request of its own.
      const next = URL.canParse(headers.location, url) ? new URL(headers.location, url).href : url
      if (isWeb(next)) return pass(requestId)
      ;(await gateOf(frameId))?.mayLoad({ url: next, frameId, redirected: true })
      return refuse(requestId, 'Aborted')
    }
    const change = scheme?.changeFor(url)
    if (!change) return pass(requestId)
    // Continuing with other headers would leave the old content policy in force.
    const { body, base64Encoded } = await engine.send('Fetch.getResponseBody', { requestId })
    return fulfil(requestId, status, change(headers), base64Encoded ? body : base64(body))
  }

  engine.on('Fetch.requestPaused', paused => {
    const answered = paused.responseStatusCode !== undefined || paused.responseErrorReason !== undefined
    // A page that has moved on no longer wants its answer, and the engine then knows nothing of the request.
    ;(answered ? afterResponse(paused) : beforeRequest(paused)).catch(() => {})
  })
  // The site's own page for people without a name shows instead of the engine's box.
  engine.on('Fetch.authRequired', ({ requestId }) => {
    const authChallengeResponse = { response: 'CancelAuth' } as const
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

export const isWeb = (url: string) => /^https?:/.test(url)

const base64 = (body: string | Uint8Array) => Buffer.from(body).toString('base64')
