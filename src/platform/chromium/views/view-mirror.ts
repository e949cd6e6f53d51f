import { fireAndForget } from '../cdp/fire-and-forget.ts'
import type { EnginePage } from '../pages/page.ts'
import { type Picture, startScreencast } from './screencast.ts'
import type { EngineView } from './view.ts'

/** A pane that has kept its size for so long is no longer being dragged. */
const SETTLED_MS = 100

/** Shows one attached view in the window's page, on the surface that `injected/views/view-surface.ts` keeps for it. */
export class ViewMirror {
  readonly view: EngineView

  readonly #host: EnginePage
  readonly #unsubscribe: (() => void)[]
  #showing = false
  #stopScreencast: (() => void) | undefined
  /** False from a reload of the interface until the next `setBounds`: the old place may hold something else now. */
  #placed = true
  /** The newest picture that is not drawn yet. Older ones are dropped, so a slow window never falls behind. */
  #next: Picture | undefined
  #drawing = false
  #restartTimer: NodeJS.Timeout | undefined

  constructor(view: EngineView, host: EnginePage, onDestroyed: () => void) {
    this.view = view
    this.#host = host
    this.#unsubscribe = [
      view.on('placed', () => {
        this.#update(true)
        this.#restartOnceSettled()
      }),
      view.page.on('arrived', () => this.#update(this.#placed)),
      view.page.on('destroyed', onDestroyed),
      host.on('arrived', () => this.#update(false)),
    ]
    this.#update(true)
  }

  close(): void {
    clearTimeout(this.#restartTimer)
    for (const unsubscribe of this.#unsubscribe) unsubscribe()
    this.#update(false)
  }

  /** While the window is hidden, and needs no pictures, this only ends it. */
  restartScreencast(): void {
    this.#stopScreencast?.()
    this.#stopScreencast = undefined
    this.#update(this.#placed)
  }

  #update(placed: boolean): void {
    this.#placed = placed
    // A blank view would cover the interface with a white box.
    if (placed && this.view.page.url !== '') fireAndForget(this.#show())
    else this.#hide()
  }

  async #show(): Promise<void> {
    this.#showing = true
    await this.#callSurface('placeView', this.view.bounds)
    // Only now is the page laid out for this window's pixel ratio.
    if (!this.#showing || this.#host.hidden) return
    this.#stopScreencast ??= startScreencast(this.view.page.session, picture => {
      this.#next = picture
      if (!this.#drawing) fireAndForget(this.#draw())
      if (this.view.correctSize(picture)) this.#restartOnceSettled()
    })
  }

  /**
   * Of a page that does not move the engine may send no picture in a new size, but a new screencast begins with one. While
   * the size still changes, as in a drag, restarts would only keep pictures back.
   */
  #restartOnceSettled(): void {
    clearTimeout(this.#restartTimer)
    this.#restartTimer = setTimeout(() => this.restartScreencast(), SETTLED_MS).unref()
  }

  #hide(): void {
    if (!this.#showing) return
    this.#showing = false
    this.#stopScreencast?.()
    this.#stopScreencast = undefined
    this.#next = undefined
    this.view.hide()
    fireAndForget(this.#callSurface('removeView'))
  }

  async #draw(): Promise<void> {
    this.#drawing = true
    try {
      for (let picture = this.#next; picture; picture = this.#next) {
        this.#next = undefined
        await this.#callSurface('drawView', picture.base64, picture.width / this.view.scale)
      }
    } finally {
      this.#drawing = false
    }
  }

  async #callSurface(name: 'placeView' | 'drawView' | 'removeView', ...values: unknown[]): Promise<void> {
    const pixelRatio = await this.#host.contentScript.call(name, this.view.page.id, ...values)
    if (typeof pixelRatio === 'number' && this.#showing) this.view.show(pixelRatio, !this.#host.hidden)
  }
}
