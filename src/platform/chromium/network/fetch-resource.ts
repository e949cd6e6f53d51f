import type { Profile } from '../../contract.ts'
import { fault } from '../../fault.ts'
import type { Session } from '../cdp/cdp-connection.ts'
import type { GuardedEngine } from '../engines/engine-pool.ts'
import { isWeb } from './request-interception.ts'

type Fetch = Profile['fetch']

/** Fetches one address as a page of this engine would, so with its cookies. */
export async function fetchIn(
  { engine, pages, first }: GuardedEngine,
  url: string,
  { maxBytes, timeoutMs }: Parameters<Fetch>[1],
): ReturnType<Fetch> {
  if (!isWeb(url)) throw fault('BAD_INPUT', 'Only web addresses can be fetched.')
  // The engine gives a site's cookies to its own pages before any other.
  const targetId = pages.at(new URL(url).origin)?.targetId ?? first
  const { sessionId } = await engine.send('Target.attachToTarget', { targetId, flatten: true })
  // What still runs for a session ends with it, however much there is to come.
  const leave = () => void engine.send('Target.detachFromTarget', { sessionId }).catch(() => {})
  const impatience = setTimeout(leave, timeoutMs)
  try {
    return await load(engine.session(sessionId), targetId, url, maxBytes)
  } finally {
    clearTimeout(impatience)
    leave()
  }
}

async function load(session: Session, frameId: string, url: string, maxBytes: number): ReturnType<Fetch> {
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
