/**
 * Fetches one address with an engine's proxy and cache, and stops reading at a limit.
 *
 * DevTools has `Network.loadNetworkResource` for this, but that holds the whole body in memory before it answers, so a
 * hostile site could fill the machine's memory with an endless icon. Instead a page fetches the address itself.
 */
import { within } from '../../../node/within.ts'
import type { Page, Profile } from '../../contract.ts'
import { fault } from '../../fault.ts'
import type { CdpSession } from '../cdp/cdp-connection.ts'
import { fireAndForget } from '../cdp/fire-and-forget.ts'
import type { GuardedEngine } from '../engines/engine-pool.ts'
import script from '../injected/bounded-fetch.ts?script'
import { isHttp } from './request-interception.ts'

type Options = Parameters<Profile['fetch']>[1]
type Limits = Omit<Options, 'page'>
type Response = Awaited<ReturnType<Profile['fetch']>>

export async function fetchResource(
  running: GuardedEngine,
  url: string,
  { page, ...limits }: Options,
): Promise<Response> {
  if (!isHttp(url)) throw fault('BAD_INPUT', 'Only web addresses can be fetched.')
  const deadline = performance.now() + limits.timeoutMs
  const isOwn = page && URL.canParse(page.url) && new URL(page.url).origin === new URL(url).origin
  // The page may be refused: by its content policy, or when it is redirected to another origin.
  const response = isOwn && (await fetchFromOwnPage(page, url, limits).catch(() => undefined))
  return response || fetchFromBlankPage(running, url, { ...limits, timeoutMs: deadline - performance.now() })
}

async function fetchFromOwnPage(page: Page, url: string, limits: Limits): Promise<Response> {
  const request = JSON.stringify({ url, ...limits })
  // The request itself ends at the time limit. `run` is not given that, as it would interrupt a page that is merely busy.
  const answer = page.run(`new Promise(respond => { const request = ${request}; ${script} })`)
  const { base64, ...head } = (await answer) as Omit<Response, 'body'> & { base64: string | null }
  return { ...head, body: base64 === null ? null : Buffer.from(base64, 'base64') }
}

/** A page may not read another origin's response, so it only starts the request, and we intercept what comes back. */
async function fetchFromBlankPage(
  { engine, initialTargetId: targetId }: GuardedEngine,
  url: string,
  { maxBytes, timeoutMs }: Limits,
): Promise<Response> {
  const { sessionId } = await engine.send('Target.attachToTarget', { targetId, flatten: true })
  const session = engine.session(sessionId)
  // Several fetches may share the page. A fragment is never sent, and stays on the address through redirects.
  const marked = Object.assign(new URL(url), { hash: sessionId })
  const intercepted = new Promise<Response>((resolve, reject) => {
    session.on('Fetch.requestPaused', paused => {
      const { requestId, responseStatusCode: status, responseHeaders = [] } = paused
      const header = (name: string) =>
        responseHeaders.find(header => header.name.toLowerCase() === name)?.value
      const isRedirect = status !== undefined && status >= 300 && status < 400 && header('location')
      if (paused.request.urlFragment !== marked.hash || status === undefined || isRedirect) {
        return fireAndForget(session.send('Fetch.continueRequest', { requestId }))
      }
      const type = header('content-type') ?? ''
      readBody(session, requestId, maxBytes).then(body => resolve({ status, type, body }), reject)
    })
    const expression = `globalThis['${sessionId}'] = new AbortController()
      fetch(${JSON.stringify(marked)}, { mode: 'no-cors', credentials: 'omit', signal: globalThis['${sessionId}'].signal })`
    session
      .send('Fetch.enable', { patterns: [{ requestStage: 'Response' }] })
      .then(() => session.send('Runtime.evaluate', { expression, awaitPromise: true }))
      // The page's own fetch only ends when the request has failed.
      .then(() => reject(fault('FAILED', 'The address could not be fetched.')), reject)
  })
  try {
    const response = await within(timeoutMs, intercepted)
    if (!response) throw fault('FAILED', 'The address took too long to answer.')
    return response
  } finally {
    const expression = `globalThis['${sessionId}']?.abort(); delete globalThis['${sessionId}']`
    const aborted = session.send('Runtime.evaluate', { expression })
    fireAndForget(aborted.finally(() => engine.send('Target.detachFromTarget', { sessionId })))
  }
}

/** Null for a body that is longer than the limit. */
async function readBody(
  session: CdpSession,
  requestId: string,
  maxBytes: number,
): Promise<Uint8Array | null> {
  const { stream: handle } = await session.send('Fetch.takeResponseBodyAsStream', { requestId })
  let body = Buffer.alloc(0)
  while (body.length <= maxBytes) {
    const { data, base64Encoded, eof } = await session.send('IO.read', {
      handle,
      size: maxBytes + 1 - body.length,
    })
    body = Buffer.concat([body, Buffer.from(data, base64Encoded ? 'base64' : 'utf8')])
    if (eof) break
  }
  return body.length > maxBytes ? null : body
}
