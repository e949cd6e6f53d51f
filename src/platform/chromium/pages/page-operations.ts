import { within } from '../../../node/within.ts'
import type { Page } from '../../contract.ts'
import { fault } from '../../fault.ts'
import type { CdpSession } from '../cdp/cdp-connection.ts'

const SCRIPT_MS = 30_000
const CAPTURE_MS = 5000

/** Runs a script in an isolated world of its own, apart from both the page's scripts and the content script. */
export async function runScript(
  session: CdpSession,
  frameId: string,
  expression: string,
  { gesture = false, timeoutMs = SCRIPT_MS }: NonNullable<Parameters<Page['run']>[1]>,
): Promise<unknown> {
  const running = async () => {
    const world = await session.send('Page.createIsolatedWorld', { frameId, worldName: 'orvo script' })
    return session.send('Runtime.evaluate', {
      expression,
      contextId: world.executionContextId,
      awaitPromise: true,
      returnByValue: true,
      userGesture: gesture,
      // Ends an endless loop; the page lives on.
      timeout: timeoutMs,
    })
  }
  const started = performance.now()
  // The engine's timeout covers neither a promise that never settles nor a page that is unresponsive.
  const answer = await within(timeoutMs, running()).catch(error => {
    // The engine's error for a script that it terminated differs between versions, so go by the clock.
    if (performance.now() - started >= timeoutMs) return null
    throw error
  })
  if (answer === null) throw fault('FAILED', 'The script took too long.')
  const { result, exceptionDetails: thrown } = answer
  if (thrown) throw fault('FAILED', thrown.exception?.description?.split('\n')[0] ?? thrown.text)
  return result.value
}

export async function capture(session: CdpSession): ReturnType<Page['capture']> {
  // For a window that the system does not draw, the engine never answers this command.
  const shot = await within(CAPTURE_MS, session.send('Page.captureScreenshot', { format: 'png' }))
  const png = Buffer.from(shot?.data ?? '', 'base64')
  // The size stands at a fixed place of every PNG file.
  return png.length < 24 ? null : { png, width: png.readUInt32BE(16), height: png.readUInt32BE(20) }
}
