import { within } from '../../../node/within.ts'
import type { Modifier, Page } from '../../contract.ts'
import { fault } from '../../fault.ts'
import type { CdpSession } from '../cdp/cdp-connection.ts'
import { retryAfterCommit } from '../cdp/retry-after-commit.ts'
import { keyStroke } from './key-events.ts'

const SCRIPT_MS = 30_000
const CAPTURE_MS = 5000
/** A page that cannot evaluate a constant in this time counts as stuck. */
const STUCK_MS = 1000
/** Enough to end a page that shows message after message, also on a busy machine. */
const MESSAGES_MS = 10_000

/** Runs a script in an isolated world of its own, apart from both the page's scripts and the content script. */
export async function runScript(
  session: CdpSession,
  frameId: string,
  expression: string,
  { gesture = false, timeoutMs = SCRIPT_MS }: NonNullable<Parameters<Page['run']>[1]>,
): Promise<unknown> {
  const deadline = performance.now() + timeoutMs
  const running = async () => {
    const world = await session.send('Page.createIsolatedWorld', { frameId, worldName: 'orvo script' })
    // A page that was stuck answers once it is interrupted. The caller has then been told that the script did not run.
    if (performance.now() >= deadline) return null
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
  // The engine's timeout covers neither a promise that never settles nor a page that is unresponsive.
  const answer = await within(timeoutMs, running()).catch(error => {
    // The engine's error for a script that it terminated differs between versions, so go by the clock.
    if (performance.now() >= deadline) return null
    if (error.message === 'Cannot find context with specified id')
      throw fault('FAILED', 'The page changed before the script could run.')
    throw error
  })
  if (answer === null) {
    await interruptIfStuck(session)
    throw fault('FAILED', 'The script took too long.')
  }
  const { result, exceptionDetails: thrown } = answer
  if (thrown) throw fault('FAILED', thrown.exception?.description?.split('\n')[0] ?? thrown.text)
  return result.value
}

/** Presses a key once the page expects it, and returns whether it did. */
export async function pressKey(
  session: CdpSession,
  key: string,
  modifiers: Modifier[],
  expectKey: () => Promise<boolean>,
): Promise<boolean> {
  const events = keyStroke(key, modifiers)
  const deadline = performance.now() + SCRIPT_MS
  const pressing = async () => {
    // After the deadline the caller has been told that the key was not pressed.
    if (!(await expectKey()) || performance.now() >= deadline) return false
    // The engine answers only when the page has handled the key.
    await Promise.all(events.map(event => session.send('Input.dispatchKeyEvent', event)))
    return true
  }
  const pressed = await within(SCRIPT_MS, pressing())
  if (pressed !== null) return pressed
  await interruptIfStuck(session)
  throw fault('FAILED', 'The page did not respond to the key.')
}

/**
 * Ends the script of a page that is stuck in a loop, where it would hold up every later command and navigation. One that
 * shows message after message cannot be interrupted, and its view ends the page instead: whoever is about to navigate
 * passes the promise that it is `gone`, since the engine would wait for ever for a message that is open by then.
 */
export async function interruptIfStuck(session: CdpSession, gone?: Promise<void>): Promise<void> {
  // A failure is an answer too: the page has crashed or closed, and runs no script.
  const answered = (command: Promise<unknown>) => Promise.allSettled([command])
  if (await within(STUCK_MS, answered(session.send('Runtime.evaluate', { expression: '0' })))) return
  const interrupted = answered(session.send('Runtime.terminateExecution'))
  await (gone ? within(MESSAGES_MS, Promise.race([interrupted, gone])) : within(STUCK_MS, interrupted))
}

export async function capture(session: CdpSession): ReturnType<Page['capture']> {
  let unsubscribe = () => {}
  const firstAnswer = new Promise<{ data: string }>((resolve, reject) => {
    const ask = () =>
      retryAfterCommit(() => session.send('Page.captureScreenshot', { format: 'png' })).then(resolve, reject)
    // The engine never answers for a document that is replaced meanwhile, so the new one is asked too.
    unsubscribe = session.on('Page.frameNavigated', ({ frame }) => {
      if (!frame.parentId) void ask()
    })
    void ask()
  })
  // Nor does it answer for a window that the system does not draw.
  const shot = await within(CAPTURE_MS, firstAnswer).finally(unsubscribe)
  const png = Buffer.from(shot?.data ?? '', 'base64')
  // The size stands at a fixed place of every PNG file.
  return png.length < 24 ? null : { png, width: png.readUInt32BE(16), height: png.readUInt32BE(20) }
}
