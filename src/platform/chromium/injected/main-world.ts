/**
 * The layer's part in the page's own world, in every frame. It runs before any script of the page and leaves it
 * nothing but a `window.open` that opens no window.
 */
declare const orvo: PageSide

export interface PageSide {
  /** The name of the event that hands the port over: a secret until the page's scripts run, and worthless then. */
  readonly hello: string
  readonly os: string
  readonly arch: string
  readonly versions: { shell: string; engine: string; runtime: string }
  /** Speaks to the kit; filled in here, for the bridge that runs after this script. */
  say(type: 'post' | 'file' | 'open', detail: unknown): void
  hear(listener: (list: string) => void): void
}

// The port is the only way to the kit, and whoever holds one of its events holds the port. So nothing here may call
// what the page can replace later: not even a getter, nor a default that an options object would inherit.
const port = new EventTarget()
const dispatch = port.dispatchEvent.bind(port)
const listen = port.addEventListener.bind(port)
const { apply } = Reflect
const Event = CustomEvent
const detailOf = Object.getOwnPropertyDescriptor(CustomEvent.prototype, 'detail')?.get as () => string

orvo.say = (type, detail) => void dispatch(new Event(type, { __proto__: null, detail } as CustomEventInit))
orvo.hear = listener => listen('deliver', event => listener(apply(detailOf, event, [])))

document.dispatchEvent(new MouseEvent(orvo.hello, { relatedTarget: port }))

const base = () => document.baseURI
window.open = url => {
  orvo.say('open', url === undefined ? '' : new URL(url, base()).href)
  return null
}
