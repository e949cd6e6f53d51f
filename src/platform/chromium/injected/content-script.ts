import { shortcutKey } from '../../../shared/shortcut-key.ts'
import { inChunks } from '../messaging/envelope.ts'
import { afterPage } from './after-page.ts'
import { expectKey, isKeyExpected, refuseUnexpectedKeys } from './expected-keys.ts'
import { endFind, find } from './find-in-page.ts'
import { preventNewWindows } from './new-windows.ts'
import { report } from './report.ts'
import { adaptToEmbedding } from './views/embedded-page.ts'
import { forwardViewInput } from './views/view-input-capture.ts'
import { drawView, placeView, removeView } from './views/view-surface.ts'

/**
 * The content script: runs in every frame, in an isolated world that the page's scripts cannot reach. It keeps the page
 * from opening windows and leaving the web, relays messages between the main world and the main process, and reports
 * what DevTools has no event for.
 */
declare const orvo: { handshake: string; mac: boolean; developerTools: boolean; embedded: boolean }
// DevTools bindings, which exist only in this world. A long message goes in chunks: the last through `orvoPost`, the
// others through `orvoChunk`.
declare const orvoChunk: (chunk: string) => void
declare const orvoPost: (chunk: string) => void

const MAX_TITLE_CHARS = 500

const top = window === window.top
const isMainWindow = top && !orvo.embedded

if (isMainWindow) {
  window.addEventListener('pointerdown', () => report({ kind: 'press' }), true)
  document.addEventListener('visibilitychange', () => report({ kind: 'visibility', hidden: document.hidden }))
  // Before the interface's own listeners, so that none of them hears what the person types into a view.
  forwardViewInput(orvo.mac)
}
if (orvo.embedded) adaptToEmbedding()
if (orvo.embedded) refuseUnexpectedKeys()

let port: EventTarget | null = null
let incoming = ''
const files: File[] = []

document.addEventListener(
  orvo.handshake,
  event => {
    port = (event as MouseEvent).relatedTarget
    port?.addEventListener('open', event => report({ kind: 'new-window', url: detailOf(event) as string }))
    port?.addEventListener('file', event => files.push(detailOf(event) as File))
    port?.addEventListener('post', event =>
      inChunks(detailOf(event) as string, (chunk, last) => (last ? orvoPost : orvoChunk)(chunk)),
    )
  },
  { once: true },
)

const detailOf = (event: Event): unknown => (event as CustomEvent).detail

// The functions that `ContentScriptHost` calls, and one that frames of the same origin do.
Object.assign(globalThis, {
  orvoContentScript: {
    deliver(chunk: string, last: boolean) {
      incoming += chunk
      if (!last) return
      const list = incoming
      incoming = ''
      port?.dispatchEvent(new CustomEvent('deliver', { detail: list }))
    },
    nextFile: () => files.shift(),
    expectKey,
    isKeyExpected,
    setTitle(title: string) {
      document.title = title
    },
    find,
    endFind,
    placeView,
    drawView,
    removeView,
  },
})

let leaving = false

navigation.addEventListener('navigate', event => {
  // `beforeunload` fires both for a navigation and for a closing window; this flag tells them apart.
  leaving = true
  setTimeout(() => {
    leaving = false
  })
  const { url, sameDocument } = event.destination
  // The engine refuses every download, and tells us.
  if (sameDocument || event.downloadRequest !== null || /^https?:/.test(url)) return
  // Sites fill their frames with documents of their own making: previews, editors, PDFs.
  if (orvo.embedded && !top && /^(about|blob|data):/.test(url)) return
  event.preventDefault()
  report({ kind: 'refused', url, top })
})

if (isMainWindow) {
  // Opens a leave-page dialog, which the main process answers. That is its only chance to veto closing the window.
  window.addEventListener('beforeunload', event => {
    if (!leaving) event.preventDefault()
  })
}

if (top) {
  window.addEventListener('DOMContentLoaded', () => {
    // A title may be as long as the page likes, and goes on to every place that names the tab.
    const reportTitle = () => report({ kind: 'title', title: document.title.slice(0, MAX_TITLE_CHARS) })
    reportTitle()
    // Plain XML has no head.
    if (!document.head) return
    new MutationObserver(reportTitle).observe(document.head, {
      childList: true,
      characterData: true,
      subtree: true,
    })
  })

  const reportFocus = () => report({ kind: 'focus', on: document.hasFocus() })
  window.addEventListener('focus', reportFocus)
  // A frame of the page may just be taking the focus.
  window.addEventListener('blur', () => setTimeout(reportFocus))
  window.addEventListener('resize', () => report({ kind: 'resize' }))
  window.addEventListener('load', () => {
    reportFocus()
    const links = [...document.querySelectorAll<HTMLLinkElement>('link[rel~="icon"]')].map(link => link.href)
    const urls = links.length > 0 ? links : [new URL('/favicon.ico', location.href).href]
    report({ kind: 'icons', urls })
  })
}

preventNewWindows()

/** What edits text, and on a Mac also what belongs to the system: hide, minimise, next window. */
const KEPT_SHORTCUTS = orvo.mac
  ? { plain: 'ACVXZHM`', withShift: 'VZ~' }
  : { plain: 'ACVXYZ', withShift: 'VZ' }

const CLEARS_HISTORY = orvo.mac ? 'BACKSPACE' : 'DELETE'

/**
 * The keys that change the page's zoom: 0, + and −, above the letters and on the numeric keypad. On Linux they keep
 * working, since Control and the wheel change the zoom by accident, and the engine remembers it.
 */
const ZOOM_KEY_CODES = orvo.mac ? [] : [48, 187, 189, 96, 107, 109]

/** Disables the browser's own shortcuts: open, close, print, save, find, its task manager, its history. */
afterPage('keydown', event => {
  // On a Mac, Control with a letter moves the text cursor, and together with Command it belongs to the system.
  const command = orvo.mac ? event.metaKey && !event.ctrlKey : event.ctrlKey || event.metaKey
  const key = shortcutKey(event, orvo.mac).toUpperCase()
  if (orvo.developerTools && (key === 'F12' || (command && key === 'I'))) return
  if (command && ZOOM_KEY_CODES.includes(event.keyCode)) return
  const isBrowserShortcut =
    /^F\d+$/.test(key) ||
    (event.shiftKey && key === (command ? CLEARS_HISTORY : 'ESCAPE')) ||
    (command &&
      [...key].length === 1 &&
      !(event.shiftKey ? KEPT_SHORTCUTS.withShift : KEPT_SHORTCUTS.plain).includes(key))
  if (!isBrowserShortcut) return
  event.preventDefault()
  if (orvo.mac && event.metaKey && key === 'W') report({ kind: 'key', command: 'close' })
  if (orvo.mac && event.metaKey && key === 'Q') report({ kind: 'key', command: 'quit' })
})

/** A file that is dropped beside its target would open in a window of its own. */
function refuseDrop(event: DragEvent): void {
  if (!event.dataTransfer?.types.includes('Files')) return
  event.preventDefault()
  event.dataTransfer.dropEffect = 'none'
}
afterPage('dragover', refuseDrop)
afterPage('drop', refuseDrop)
