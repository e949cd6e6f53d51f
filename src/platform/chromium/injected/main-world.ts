import { namesExistingFrame } from './frame-target.ts'

/**
 * Runs in the main world of every frame, before any script of the page. It replaces `window.open`, and creates the
 * private port through which the bridge script reaches the content script in its isolated world.
 */
declare const orvo: MainWorld

export interface MainWorld {
  /**
   * The name of the event that hands the port to the content script. It is random, and fired before the page's scripts
   * run.
   */
  readonly handshake: string
  readonly os: string
  readonly arch: string
  readonly versions: { shell: string; engine: string; runtime: string }
  /** `emit` and `onMessages` use the port. They are filled in here, for the bridge script that runs next. */
  emit(type: 'post' | 'file' | 'open', detail: unknown): void
  onMessages(listener: (list: string) => void): void
}

// Any event of the port gives the port away, and with it the way to the main process. So the functions below must call
// nothing that the page can replace later: no method, no getter, no default that an options object inherits.
const port = new EventTarget()
const dispatch = port.dispatchEvent.bind(port)
const listen = port.addEventListener.bind(port)
const { apply } = Reflect
const Event = CustomEvent
const detailOf = Object.getOwnPropertyDescriptor(CustomEvent.prototype, 'detail')?.get as () => string

orvo.emit = (type, detail) => void dispatch(new Event(type, { __proto__: null, detail } as CustomEventInit))
orvo.onMessages = listener => listen('deliver', event => listener(apply(detailOf, event, [])))

document.dispatchEvent(new MouseEvent(orvo.handshake, { relatedTarget: port }))

const nativeOpen = window.open.bind(window)
window.open = (url, target) => {
  // This only navigates that frame, and the navigation rule decides about it.
  if (namesExistingFrame(String(target ?? ''))) return nativeOpen(url, target)
  orvo.emit('open', url === undefined ? '' : new URL(url, document.baseURI).href)
  return null
}
