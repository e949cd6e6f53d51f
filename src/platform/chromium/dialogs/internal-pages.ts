import { randomUUID } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import { fault } from '../../fault.ts'
import type { CdpSession } from '../cdp/cdp-connection.ts'
import { fireAndForget } from '../cdp/fire-and-forget.ts'
import type { Engine } from '../engines/engine.ts'

const ORIGIN = 'https://orvo'
/** How long a window may take to appear; only a broken engine needs it. */
const OPEN_TIMEOUT_MS = 10_000
/** How long a desktop may take to raise a window. */
const RAISE_MS = 500

/** A dialog is `lost` when it lay behind the main window and could not be raised. Its caller then opens it anew. */
export interface Closed {
  lost: boolean
}

/** A page of the platform itself: a message box, a file dialog, or the hidden one for clipboard and notifications. */
export interface InternalPage extends CdpSession {
  /** Resolves once the page is gone, whether the person, `close` or the engine's end took it; never rejects. */
  readonly closed: Promise<Closed>
  setBounds(bounds: Protocol.Browser.Bounds): Promise<void>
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
  /** The document for an address; null when none is to be loaded there. */
  documentAt(url: string): string | null
  /**
   * Gives the first dialog the window that the engine started with, if it has no other. There the window of an answered
   * dialog stays until the next one shows or the engine ends, which both come soon: text can be copied only by an engine
   * that has a window and, on Wayland, the keyboard.
   */
  useFirstWindow(targetId: string): void
  /** Raises the open dialog, which the main window may have covered while it waits for the answer. */
  bringForward(): void
  /**
   * Raises the open dialog and, if `isCovered` still holds after that, closes it for its caller to open it anew: many
   * desktops let no window raise itself, but all show a new one in front.
   */
  raiseOrReopen(isCovered: () => boolean): Promise<void>
}

interface Dialog {
  targetId: string
  sessionId: string
  lost: boolean
}

export type Size = NonNullable<InternalPageOptions['window']>

export function createInternalPages(engine: Engine): InternalPages {
  /** By its address, who waits for a window to appear, and then gets its target id. */
  const awaited = new Map<string, (targetId: string) => void>()
  /** By address, what is just being loaded. */
  const documents = new Map<string, string>()
  /** The window that the engine started with, until a dialog takes it. */
  let firstWindow: string | null = null
  /** Whether the window of an answered dialog stays until the next one shows. */
  let keepsWindow = false
  let kept: string | null = null
  /** The open ones, the latest first. */
  let dialogs: readonly Dialog[] = []

  const open = async ({ html, window, prepare }: InternalPageOptions): Promise<InternalPage> => {
    const address = `${ORIGIN}/${randomUUID()}`
    const appeared = new Promise<string>((resolve, reject) => {
      awaited.set(address, resolve)
      const late = () => reject(fault('FAILED', 'The window did not open.'))
      setTimeout(late, OPEN_TIMEOUT_MS).unref()
      engine.closed.then(late)
    })
    // Awaited only for a window from `engine.openWindow`; otherwise its rejection means nothing.
    appeared.catch(() => {})

    const first = window && firstWindow
    if (first) firstWindow = null
    try {
      const targetId = first || (await create(address, window)) || (await appeared)
      const { sessionId } = await engine.send('Target.attachToTarget', { targetId, flatten: true })
      const session = engine.session(sessionId)
      const dialog: Dialog = { targetId, sessionId, lost: false }
      const closed = gone(sessionId).then((): Closed => {
        dialogs = dialogs.filter(other => other !== dialog)
        return dialog
      })
      await Promise.all([
        engine.send('Browser.grantPermissions', {
          origin: ORIGIN,
          permissions: ['notifications', 'clipboardReadWrite', 'clipboardSanitizedWrite'],
        }),
        // The clipboard API works only in a page that has the focus.
        session.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
        prepare?.(session),
      ])
      documents.set(address, html)
      await session.send('Page.navigate', { url: address })
      const setBounds = (bounds: Protocol.Browser.Bounds) => place(targetId, bounds)
      if (window) {
        await setBounds(window)
        await raise(dialog)
        dialogs = [dialog, ...dialogs]
        keep(null)
      }
      return { ...session, closed, setBounds, close: () => fireAndForget(close(dialog)) }
    } finally {
      awaited.delete(address)
      documents.delete(address)
    }
  }

  /** Returns the new page's target id, or null when the engine will report it later through `claims`. */
  const create = async (url: string, window: Size | null): Promise<string | null> => {
    if (window && !engine.hidden) {
      const flags = [`--app=${url}`, `--window-size=${window.width},${window.height}`]
      if (engine.openWindow(flags)) return null
    }
    // A hidden page takes no commands until its first request is decided, which waits for a page that hangs.
    const page = window ? { url, newWindow: true, ...window } : { url: 'about:blank', hidden: true }
    return (await engine.send('Target.createTarget', page)).targetId
  }

  const place = async (targetId: string, bounds: Protocol.Browser.Bounds) => {
    const { windowId } = await engine.send('Browser.getWindowForTarget', { targetId })
    await engine.send('Browser.setWindowBounds', { windowId, bounds })
  }

  const raise = ({ targetId }: Dialog) => engine.send('Target.activateTarget', { targetId })

  /** The person may be typing in the main window, and what they type must not press a button here. */
  const raiseAgain = async (dialog: Dialog) => {
    const expression = `document.activeElement.blur(); document.querySelector('h1').focus()`
    await engine.session(dialog.sessionId).send('Runtime.evaluate', { expression })
    await raise(dialog)
  }

  const closeWindow = (targetId: string) => fireAndForget(engine.send('Target.closeTarget', { targetId }))

  const keep = (targetId: string | null) => {
    // A double click closes a dialog twice.
    if (kept && kept !== targetId) closeWindow(kept)
    kept = targetId
  }

  const close = async ({ targetId, sessionId }: Dialog) => {
    if (!keepsWindow) return closeWindow(targetId)
    keep(targetId)
    await engine.send('Target.detachFromTarget', { sessionId })
  }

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
      awaited.get(url)?.(targetId)
      return awaited.has(url)
    },
    useFirstWindow(targetId) {
      firstWindow = targetId
      keepsWindow = true
    },
    bringForward() {
      const [front] = dialogs
      if (front) fireAndForget(raiseAgain(front))
    },
    async raiseOrReopen(isCovered) {
      const [front] = dialogs
      if (!front) return
      fireAndForget(raiseAgain(front))
      await sleep(RAISE_MS)
      if (!dialogs.includes(front) || !isCovered()) return
      front.lost = true
      closeWindow(front.targetId)
    },
    documentAt: url => documents.get(url) ?? null,
  }
}
