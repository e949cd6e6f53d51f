import type { Profile } from '../../contract.ts'
import { fault } from '../../fault.ts'
import type { CdpSession } from '../cdp/cdp-connection.ts'
import type { GuardedEngine } from '../engines/engine-pool.ts'
import { isHttp } from './request-interception.ts'

type Fetch = Profile['fetch']

/** Fetches one address as a page of this engine would, so with its cookies. */
export async function fetchResource(
  { engine, pages, initialTargetId }: GuardedEngine,
  url: string,
  { maxBytes, timeoutMs }: Parameters<Fetch>[1],
): ReturnType<Fetch> {
  if (!isHttp(url)) throw fault('BAD_INPUT', 'Only web addresses can be fetched.')
  // SameSite cookies go only with a request from the site's own page, so prefer one.
  const targetId = pages.at(new URL(url).origin)?.targetId ?? initialTargetId
  const { sessionId } = await engine.send('Target.attachToTarget', { targetId, flatten: true })
  // Detaching cancels the session's request, however much of the body is still to come.
  const detach = () => void engine.send('Target.detachFromTarget', { sessionId }).catch(() => {})
  const deadline = setTimeout(detach, timeoutMs)
  try {
    return await load(engine.session(sessionId), targetId, url, maxBytes)
  } finally {
    clearTimeout(deadline)
    detach()
  }
}

async function load(session: CdpSession, frameId: string, url: string, maxBytes: number): ReturnType<Fetch> {
  const options = { disableCache: false, includeCredentials: true }
  const { resource } = await session.send('Network.loadNetworkResource', { frameId, url, options })
  const { success, httpStatusCode: status = 0, stream: handle, netErrorName } = resource
  if (!success && status === 0) throw fault('FAILED', `The address could not be fetched: ${netErrorName}.`)
  const headers = new Headers(resource.headers as Record<string, string> | undefined)
  const answer = { status, type: headers.get('content-type') ?? '' }
  if (Number(headers.get('content-length')) > maxBytes) return { ...answer, body: null }
  const pieces: Buffer[] = []
  let size = 0
  for (let end = !handle; !end; ) {
    const piece = await session.send('IO.read', { handle: handle ?? '', size: 65_536 })
    const bytes = Buffer.from(piece.data, piece.base64Encoded ? 'base64' : 'utf8')
    size += bytes.length
    if (size > maxBytes) return { ...answer, body: null }
    pieces.push(bytes)
    end = piece.eof
  }
  return { ...answer, body: Buffer.concat(pieces) }
}
