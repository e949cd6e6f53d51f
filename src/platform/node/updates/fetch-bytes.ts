import { once } from 'node:events'
import * as http from 'node:http'
import * as https from 'node:https'
import { fault } from '../../fault.ts'

/** A dead connection raises no error, so a download that stalls is given up after this long. */
const SILENT_MS = 60_000

export interface FetchLimits {
  maxBytes: number
  /** The limit for the whole download, against a server that sends a byte now and then. */
  withinMs: number
  stopped: AbortSignal
  onReceived?: (bytes: number) => void
}

/** Gets a file from a server that nothing is known of. Null when there is no such file; redirects are refused. */
export async function fetchBytes(
  address: string,
  { maxBytes, withinMs, stopped, onReceived }: FetchLimits,
): Promise<Buffer | null> {
  const { get } = address.startsWith('https:') ? https : http
  const request = get(address, { signal: stopped, timeout: SILENT_MS })
  const giveUp = () => void request.destroy(withCode('ETIMEDOUT'))
  request.on('timeout', giveUp)
  const timer = setTimeout(giveUp, withinMs)
  // The error reaches the caller through the awaited response; this only keeps it from being uncaught.
  request.on('error', () => {})
  const pieces: Buffer[] = []
  let received = 0
  try {
    const [response]: http.IncomingMessage[] = await once(request, 'response')
    if (response?.statusCode === 404) return null
    if (response?.statusCode !== 200) throw fault('FAILED', `The server answered ${response?.statusCode}.`)
    for await (const piece of response) {
      received += piece.length
      if (received > maxBytes) throw fault('FAILED', 'The server sends more than it should.')
      pieces.push(piece)
      onReceived?.(received)
    }
    return Buffer.concat(pieces)
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    throw code === 'FAILED' ? error : fault('FAILED', `net::${code}`, error)
  } finally {
    clearTimeout(timer)
    request.destroy()
  }
}

const withCode = (code: string): Error => Object.assign(new Error(code), { code })
