import { randomUUID } from 'node:crypto'
import { fault } from '../../fault.ts'
import type { CdpSession } from '../cdp/cdp-connection.ts'
import { fireAndForget } from '../cdp/fire-and-forget.ts'
import type { Engine } from '../engines/engine.ts'

const ORIGIN = 'https://orvo'
/** How long a window may take to appear; only a broken engine needs it. */
const OPEN_TIMEOUT_MS = 10_000

/** A page of the platform itself: a message box, a file dialog, or the hidden one for clipboard and notifications. */
export interface InternalPage extends CdpSession {
  /** Resolves once the page is gone, whether the person, `close` or the engine's end took it; never rejects. */
  readonly closed: Promise<void>
  close(): void
}

export interface InternalPageOptions {
  html: string
  /** The size of the window that shows it; null for a page that nobody sees. */
  window: { width: number; height: number } | null
  /** Runs before the document loads: the place for `Runtime.addBinding` and listeners. */
  prepare?(session: CdpSession): Promise<void>
}

/**
 * The internal pages of one engine. Each gets a random address under https://orvo/, at which request interception
 * serves its document exactly once; the same address is how we recognise its target when the engine reports it.
 */
export interface InternalPages {
  open(options: InternalPageOptions): Promise<InternalPage>
  /** Whether this new page of the engine is one of them. */
  claims(target: { targetId: string; url: string }): boolean
  /** The document for an address, resolving once its page is prepared; null when the address is none of ours. */
  documentAt(url: string): Promise<string> | null
  /**
   * Hands over the window that the engine started with. Dialogs then take turns in it and it is minimised in between,
   * which keeps the engine alive: text copied to the clipboard lasts only as long as the engine that copied it.
   */
  lend(targetId: string): void
  /** Shows an open dialog again, which the window that waits for its answer may have covered. */
  bringForward(): void
}

interface PendingPage {
  document: Promise<string>
  appeared(targetId: string): void
}

type Size = NonNullable<InternalPageOptions['window']>

export function createInternalPages(engine: Engine): InternalPages {
  const pending = new Map<string, PendingPage>()
  let spare: string | null = null
  /** The dialog that was opened last, while it is open. */
  let front: string | null = null
  // The person can close a minimised window, too.
  engine.on('Target.targetDestroyed', ({ targetId }) => {
    if (targetId === spare) spare = null
  })

  const open = async ({ html, window, prepare }: InternalPageOptions): Promise<InternalPage> => {
    const address = `${ORIGIN}/${randomUUID()}`
    let release = (_: string) => {}
    const document = new Promise<string>(resolve => {
      release = resolve
    })
    const appeared = new Promise<string>((resolve, reject) => {
      pending.set(address, { document, appeared: resolve })
      const late = () => reject(fault('FAILED', 'The window did not open.'))
      setTimeout(late, OPEN_TIMEOUT_MS).unref()
      engine.closed.then(late)
    })
    // Awaited only for a window from `engine.openWindow`; otherwise its rejection means nothing.
    appeared.catch(() => {})

    const reused = window && spare
    if (reused) spare = null
    try {
      const targetId = reused || (await create(address, window)) || (await appeared)
      const { sessionId } = await engine.send('Target.attachToTarget', { targetId, flatten: true })
      const session = engine.session(sessionId)
      const closed = gone(sessionId)
      await Promise.all([
        engine.send('Browser.grantPermissions', {
          origin: ORIGIN,
          permissions: ['notifications', 'clipboardReadWrite', 'clipboardSanitizedWrite'],
        }),
        // The clipboard API works only in a page that has the focus.
        session.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
        prepare?.(session),
      ])
      release(html)
      if (reused || !window) await session.send('Page.navigate', { url: address })
      if (window) {
        await place(targetId, window)
        front = targetId
        closed.then(() => {
          if (front === targetId) front = null
        })
        // A window that was minimised comes back without the keyboard.
        await engine.send('Target.activateTarget', { targetId })
      }
      const close = async () => {
        if (!reused) return engine.send('Target.closeTarget', { targetId })
        await place(reused, null)
        // Set before `closed` resolves, because the caller may open the next dialog at once.
        spare = reused
        await engine.send('Target.detachFromTarget', { sessionId })
      }
      // Closing fails only when the person has just closed the page.
      return { ...session, closed, close: () => void close().catch(() => {}) }
    } catch (error) {
      pending.delete(address)
      throw error
    }
  }

  /** Returns the new page's target id, or null when the engine will report it later through `claims`. */
  const create = async (url: string, window: Size | null): Promise<string | null> => {
    if (window && !engine.hidden) {
      engine.openWindow([`--app=${url}`, `--window-size=${window.width},${window.height}`])
      return null
    }
    // A hidden page takes no commands while its first document is held back, so that comes later.
    const page = window ? { url, newWindow: true, ...window } : { url: 'about:blank', hidden: true }
    return (await engine.send('Target.createTarget', page)).targetId
  }

  /** Shows a window at this size, or minimises it. */
  const place = async (targetId: string, size: Size | null) => {
    const { windowId } = await engine.send('Browser.getWindowForTarget', { targetId })
    const set = (bounds: object) => engine.send('Browser.setWindowBounds', { windowId, bounds })
    await set({ windowState: size ? 'normal' : 'minimized' })
    if (size) await set(size)
  }

  /** Resolves when the page has closed, or we have detached from it. */
  const gone = (sessionId: string) =>
    new Promise<void>(resolve => {
      const end = () => {
        forget()
        resolve()
      }
      const forget = engine.on('Target.detachedFromTarget', left => left.sessionId === sessionId && end())
      engine.closed.then(end)
    })

  return {
    open,
    claims({ targetId, url }) {
      pending.get(url)?.appeared(targetId)
      return pending.has(url)
    },
    lend(targetId) {
      spare = targetId
    },
    bringForward() {
      if (front) fireAndForget(engine.send('Target.activateTarget', { targetId: front }))
    },
    documentAt(url) {
      const page = pending.get(url)
      pending.delete(url)
      return page?.document ?? null
    },
  }
}
