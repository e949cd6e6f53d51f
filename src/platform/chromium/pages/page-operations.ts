import { within } from '../../../node/within.ts'
import type { Page } from '../../contract.ts'
import { fault } from '../../fault.ts'
import type { Session } from '../cdp/cdp-connection.ts'

const SCRIPT_MS = 30_000
const CAPTURE_MS = 5000

/** Runs a script of ours where the page cannot reach it, and where it cannot reach the layer's kit. */
export async function runScript(
  session: Session,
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
  // The engine's own limit knows nothing of a promise that never settles, nor of a page that answers nothing.
  const answer = await within(timeoutMs, running()).catch(error => {
    // What the engine says of a script that it ended changes.
    if (performance.now() - started >= timeoutMs) return null
    throw error
  })
  if (answer === null) throw fault('FAILED', 'The script took too long.')
  const { result, exceptionDetails: thrown } = answer
  if (thrown) throw fault('FAILED', thrown.exception?.description?.split('\n')[0] ?? thrown.text)
  return result.value
}

export async function capture(session: Session): ReturnType<Page['capture']> {
  // A window that the system does not draw gives no picture, and no answer either.
  const shot = await within(CAPTURE_MS, session.send('Page.captureScreenshot', { format: 'png' }))
  const png = Buffer.from(shot?.data ?? '', 'base64')
  // The size stands at a fixed place of every PNG file.
  return png.length < 24 ? null : { png, width: png.readUInt32BE(16), height: png.readUInt32BE(20) }
}
