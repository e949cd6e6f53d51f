import { inPieces } from '../messaging/envelope.ts'
import type { Note } from '../pages/content-script-events.ts'
import { endFind, find } from './find-in-page.ts'

/**
 * The layer's hands inside every frame, in a world that the page's scripts cannot reach. It keeps the page from
 * leaving the window, passes its messages on and tells the main process what no engine event tells.
 */
declare const orvo: { hello: string; mac: boolean; developerTools: boolean }
// Only this world has them. A text of several pieces goes through the first but for its end.
declare const orvoPart: (piece: string) => void
declare const orvoPost: (piece: string) => void
declare const orvoNote: (note: string) => void

const note = (note: Note) => orvoNote(JSON.stringify(note))
const top = window === window.top

let port: EventTarget | null = null
let coming = ''
const files: File[] = []

document.addEventListener(
  orvo.hello,
  event => {
    port = (event as MouseEvent).relatedTarget
    port?.addEventListener('open', event => note({ kind: 'new-window', url: detailOf(event) as string }))
    port?.addEventListener('file', event => files.push(detailOf(event) as File))
    port?.addEventListener('post', event =>
      inPieces(detailOf(event) as string, (piece, last) => (last ? orvoPost : orvoPart)(piece)),
    )
  },
  { once: true },
)

const detailOf = (event: Event): unknown => (event as CustomEvent).detail

// What the main process calls.
Object.assign(globalThis, {
  orvoKit: {
    deliver(piece: string, last: boolean) {
      coming += piece
      if (!last) return
      const list = coming
      coming = ''
      port?.dispatchEvent(new CustomEvent('deliver', { detail: list }))
    },
    nextFile: () => files.shift(),
    setTitle(title: string) {
      document.title = title
    },
    find,
    endFind,
  },
})

let leaving = false

navigation.addEventListener('navigate', event => {
  // The engine asks the page before it leaves; this is how the question below is told from a closing window.
  leaving = true
  setTimeout(() => {
    leaving = false
  })
  const { url, sameDocument } = event.destination
  if (sameDocument || /^https?:/.test(url)) return
  event.preventDefault()
  note({ kind: 'refused', url, top })
})

if (top) {
  // Holds the window until the main process has said whether it may close.
  window.addEventListener('beforeunload', event => {
    if (!leaving) event.preventDefault()
  })

  window.addEventListener('DOMContentLoaded', () => {
    const tellTitle = () => note({ kind: 'title', title: document.title })
    tellTitle()
    // Plain XML has no head.
    if (!document.head) return
    new MutationObserver(tellTitle).observe(document.head, {
      childList: true,
      characterData: true,
      subtree: true,
    })
  })

  const tellFocus = () => note({ kind: 'focus', on: document.hasFocus() })
  window.addEventListener('focus', tellFocus)
  // A frame of the page may just be taking the focus.
  window.addEventListener('blur', () => setTimeout(tellFocus))
  window.addEventListener('load', () => {
    tellFocus()
    const links = [...document.querySelectorAll<HTMLLinkElement>('link[rel~="icon"]')].map(link => link.href)
    const urls = links.length > 0 ? links : [new URL('/favicon.ico', location.href).href]
    note({ kind: 'icons', urls })
  })
}

/** Calls back for what the page left alone: after every other listener, also those that were added later. */
function afterPage<K extends keyof WindowEventMap>(
  name: K,
  listener: (event: WindowEventMap[K]) => void,
): void {
  const last = (event: WindowEventMap[K]) => {
    if (!event.defaultPrevented) listener(event)
  }
  window.addEventListener(
    name,
    () => {
      window.removeEventListener(name, last)
      window.addEventListener(name, last)
    },
    true,
  )
}

let modified = false

function stopNewWindow(event: MouseEvent): void {
  modified = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey
  setTimeout(() => {
    modified = false
  })
  const link = event.composedPath().find(isLink)
  if (!link || !(modified || opensElsewhere(link.target))) return
  event.preventDefault()
  note({ kind: 'new-window', url: link.href })
}
afterPage('click', stopNewWindow)
afterPage('auxclick', stopNewWindow)

afterPage('submit', event => {
  const { target: form, submitter } = event
  if (!(form instanceof HTMLFormElement)) return
  // A field named "action" or "target" hides the form's own member of that name.
  const given = (name: 'action' | 'target') =>
    submitter?.getAttribute(`form${name}`) ?? form.getAttribute(name) ?? ''
  if (!modified && !opensElsewhere(given('target'))) return
  event.preventDefault()
  note({ kind: 'new-window', url: new URL(given('action') || location.href, document.baseURI).href })
})

const isLink = (target: EventTarget): target is HTMLAnchorElement | HTMLAreaElement =>
  (target instanceof HTMLAnchorElement || target instanceof HTMLAreaElement) && target.href !== ''

function opensElsewhere(named: string): boolean {
  const target = named || document.querySelector<HTMLBaseElement>('base[target]')?.target || '_self'
  if (['_self', '_top', '_parent'].includes(target.toLowerCase())) return false
  return !document.querySelector(`iframe[name="${CSS.escape(target)}"]`)
}

/** The keys by which a browser opens, closes, prints, saves, searches or zooms: none of them is the page's. */
afterPage('keydown', event => {
  const command = event.ctrlKey || event.metaKey
  const key = event.key.toUpperCase()
  if (orvo.developerTools && (key === 'F12' || (command && key === 'I'))) return
  const isBrowsers = command
    ? [...key].length === 1 && !(event.shiftKey ? 'VZ' : 'ACVXYZ').includes(key)
    : /^F\d+$/.test(key)
  if (!isBrowsers) return
  event.preventDefault()
  if (orvo.mac && event.metaKey && key === 'W') note({ kind: 'key', wish: 'close' })
  if (orvo.mac && event.metaKey && key === 'Q') note({ kind: 'key', wish: 'quit' })
})

/** A file that is dropped beside its target would open in a window of its own. */
function refuseDrop(event: DragEvent): void {
  if (!event.dataTransfer?.types.includes('Files')) return
  event.preventDefault()
  event.dataTransfer.dropEffect = 'none'
}
afterPage('dragover', refuseDrop)
afterPage('drop', refuseDrop)
