import { randomUUID } from 'node:crypto'
import { fault } from '../../fault.ts'
import type { Session } from '../cdp/cdp-connection.ts'
import type { Engine } from '../engines/engine.ts'

const ORIGIN = 'https://orvo'
/** How long a window may take to appear; only a broken engine needs it. */
const PATIENCE_MS = 10_000

/** A page of the layer itself: a message box, a file dialog, or the hidden one behind clipboard and notifications. */
export interface OwnPage extends Session {
  /** Settles once the person, `close` or the end of the engine has taken the page away; never fails. */
  readonly closed: Promise<void>
  close(): void
}

export interface OwnPageOptions {
  html: string
  /** The size of the window that shows it; null for a page that nobody sees. */
  window: { width: number; height: number } | null
  /** Runs before the document loads: the place for `Runtime.addBinding` and listeners. */
  prepare?(session: Session): Promise<void>
}

/** The layer's own pages in one engine. Each has an address that only the layer knows, and is served there once. */
export interface OwnPages {
  open(options: OwnPageOptions): Promise<OwnPage>
  /** Whether this new page of the engine is one of them. */
  claims(target: { targetId: string; url: string }): boolean
  /** The document of an address, once its page is prepared; null when nothing is wanted there. */
  documentAt(url: string): Promise<string> | null
  /**
   * Gives the window that the engine started with. Pages then take turns in it, and it is minimised in between:
   * what was copied from a page lives only as long as its engine.
   */
  lend(targetId: string): void
}

interface Wanted {
  document: Promise<string>
  appeared(targetId: string): void
}

type Size = NonNullable<OwnPageOptions['window']>

export function ownPages(engine: Engine): OwnPages {
  const wanted = new Map<string, Wanted>()
  let spare: string | null = null
  // The person can close a minimised window, too.
  engine.on('Target.targetDestroyed', ({ targetId }) => {
    if (targetId === spare) spare = null
  })

  const open = async ({ html, window, prepare }: OwnPageOptions): Promise<OwnPage> => {
    const address = `${ORIGIN}/${randomUUID()}`
    let release = (_: string) => {}
    const document = new Promise<string>(resolve => {
      release = resolve
    })
    const appeared = new Promise<string>((resolve, reject) => {
      wanted.set(address, { document, appeared: resolve })
      const late = () => reject(fault('FAILED', 'The window did not open.'))
      setTimeout(late, PATIENCE_MS).unref()
      engine.closed.then(late)
    })
    // Only a window that another start of the program opens is waited for in this way.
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
        // The clipboard serves only a page that believes in its focus.
        session.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
        prepare?.(session),
      ])
      release(html)
      if (reused || !window) await session.send('Page.navigate', { url: address })
      if (window) {
        await place(targetId, window)
        // A window that was minimised comes back without the keyboard.
        await engine.send('Target.activateTarget', { targetId })
      }
      const close = async () => {
        if (!reused) return engine.send('Target.closeTarget', { targetId })
        await place(reused, null)
        // Before its user learns of the end: the next page may be wished at once.
        spare = reused
        await engine.send('Target.detachFromTarget', { sessionId })
      }
      // Who closes a page that the person has just closed has what was wished.
      return { ...session, closed, close: () => void close().catch(() => {}) }
    } catch (error) {
      wanted.delete(address)
      throw error
    }
  }

  /** Answers the new page, or null when it will appear on its own account. */
  const create = async (url: string, window: Size | null): Promise<string | null> => {
    if (window && !engine.hidden) {
      engine.handOver([`--app=${url}`, `--window-size=${window.width},${window.height}`])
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

  /** Settles when the page has gone, or we have let go of it. */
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
      wanted.get(url)?.appeared(targetId)
      return wanted.has(url)
    },
    lend(targetId) {
      spare = targetId
    },
    documentAt(url) {
      const page = wanted.get(url)
      wanted.delete(url)
      return page?.document ?? null
    },
  }
}
