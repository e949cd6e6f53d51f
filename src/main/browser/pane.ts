import { setTimeout as sleep } from 'node:timers/promises'
import type { Bounds, Page, View, Window } from '../../platform/contract.ts'
import { BrowserServiceError } from './errors.ts'

/** The window that views are drawn into. */
export type BrowserHost = Pick<Window, 'attach' | 'attachBehind' | 'detach'>

const MAX_SIDE = 8192
/** How long a hidden view gets to lay out and paint at its size before it is captured. */
const CAPTURE_DELAY_MS = 250

/** A task's place in the window. While it is visible, exactly the active tab's view is attached. */
export class Pane {
  readonly #host: BrowserHost
  /** As long as these are tiny, the platform lays a hidden view out at an ordinary size instead. */
  #bounds: Bounds = { x: 0, y: 0, width: 1, height: 1 }
  isVisible = false
  #view: View | undefined
  #attached: View | undefined

  constructor(host: BrowserHost) {
    this.#host = host
  }

  setView(view: View | undefined): void {
    this.#view = view
    view?.setBounds(this.#bounds)
    this.#sync()
  }

  setBounds({ x, y, width, height }: Bounds): void {
    const isSide = (side: number) => Number.isInteger(side) && side >= 1 && side <= MAX_SIDE
    if (!Number.isInteger(x) || !Number.isInteger(y) || !isSide(width) || !isSide(height)) {
      throw new BrowserServiceError(
        'INVALID_BOUNDS',
        'Browser bounds must be positive integer pixels no larger than 8192 by 8192.',
      )
    }
    this.#bounds = { x, y, width, height }
    this.#view?.setBounds(this.#bounds)
  }

  setVisible(visible: boolean): void {
    this.isVisible = visible
    this.#sync()
  }

  /** Captures a view. One that does not show is attached behind the interface for the moment. */
  async capture(view: View): ReturnType<Page['capture']> {
    if (view === this.#attached) return view.page.capture()
    this.#host.attachBehind(view)
    try {
      await sleep(CAPTURE_DELAY_MS)
      return await view.page.capture()
    } finally {
      // The person may have opened the pane meanwhile.
      if (view !== this.#attached) this.#host.detach(view)
    }
  }

  #sync(): void {
    const wanted = this.isVisible ? this.#view : undefined
    if (wanted === this.#attached) return
    if (this.#attached) this.#host.detach(this.#attached)
    this.#attached = undefined
    if (wanted) this.#host.attach(wanted)
    this.#attached = wanted
  }
}

/** The host for an application whose main window may not be open yet, or no longer. */
export function mainWindowHost(mainWindow: () => Window | undefined): BrowserHost {
  const live = () => {
    const window = mainWindow()
    if (!window || window.destroyed) throw new Error('The main window is not available.')
    return window
  }
  return {
    attach: view => live().attach(view),
    attachBehind: view => live().attachBehind(view),
    detach: view => mainWindow()?.detach(view),
  }
}
