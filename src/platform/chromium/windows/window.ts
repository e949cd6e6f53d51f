import type { Protocol } from 'devtools-protocol'
import type { Bounds, Window, WindowEvents } from '../../contract.ts'
import { Emitter, mayPass } from '../../emitter.ts'
import { log, logIgnored } from '../../log.ts'
import type { Engine } from '../engines/engine.ts'
import type { Note } from '../pages/content-script-events.ts'
import type { EnginePage, PageOwner } from '../pages/page.ts'

/** No event tells of a window's place, so the engine is asked this often. */
const LOOK_MS = 500
/** How long after its load a page counts as painted that draws nothing, or cannot while minimised. */
const PAINT_MS = 500

type State = Protocol.Browser.WindowState

export interface WindowParts {
  engine: Engine
  page: EnginePage
  minimum: { width: number; height: number }
  /** The person brought the window back from where `hide` had put it. */
  activated(): void
  quit(): void
  /** `lost` when the engine has ended unasked. */
  gone(lost: boolean): void
}

export class EngineWindow extends Emitter<WindowEvents> implements Window, PageOwner {
  readonly page: EnginePage
  bounds: Bounds = { x: 0, y: 0, width: 0, height: 0 }
  destroyed = false
  visible = false

  readonly #parts: WindowParts
  readonly #looking: NodeJS.Timeout
  #state: State = 'normal'
  #focused = false
  /** The bounds at the last look: a change has ended once two looks agree. */
  #seen = this.bounds
  #painted = false
  /** Whether `hide` has put it away. */
  #away = false

  private constructor(parts: WindowParts) {
    super()
    this.#parts = parts
    this.page = parts.page
    this.page.owner = this
    this.#looking = setInterval(() => this.#tell(this.#look()), LOOK_MS)
  }

  static async open(parts: WindowParts): Promise<EngineWindow> {
    const window = new EngineWindow(parts)
    const { state, bounds } = await window.#read()
    window.#state = state
    window.bounds = window.#seen = bounds
    return window
  }

  get focused(): boolean {
    return this.#focused && this.visible && !this.minimised
  }

  get minimised(): boolean {
    return this.visible && this.#state === 'minimized'
  }

  get fullScreen(): boolean {
    return this.#state === 'fullscreen'
  }

  show({ focus = true }: { focus?: boolean } = {}): void {
    // In hidden mode nobody sees it, whatever is wished.
    if (this.destroyed || this.#parts.engine.hidden) return
    this.visible = true
    if (this.#away) this.#bringBack()
    if (focus) this.focus()
    else logIgnored('show without focus')
  }

  /** There is no true hiding. */
  hide(): void {
    this.visible = false
    this.#away = true
    this.#place({ windowState: 'minimized' })
  }

  focus(): void {
    const { engine, page } = this.#parts
    this.#tell(engine.send('Target.activateTarget', { targetId: page.targetId }))
  }

  restore(): void {
    if (this.minimised) this.#bringBack()
  }

  close(): void {
    if (!this.destroyed && this.mayClose()) this.page.close()
  }

  setTitle(title: string): void {
    this.page.fixTitle(title)
  }

  placeButtons(): void {
    logIgnored('placeButtons')
  }

  // See view.ts.
  attach(): void {}
  attachBehind(): void {}
  detach(): void {}

  /** Raises `closing`; answers whether nobody prevented it. */
  mayClose(): boolean {
    return mayPass(event => this.raise('closing', event))
  }

  closeWished(): boolean {
    // On a Mac the engine's own "Quit" comes as the wish to close its window. Nobody can close one that is away.
    if (process.platform !== 'darwin' || !this.#away) return this.mayClose()
    this.#parts.quit()
    return false
  }

  painted(): void {
    if (this.#painted) return
    this.#painted = true
    this.raise('painted', {})
  }

  loaded(): void {
    if (!this.#painted) setTimeout(() => this.painted(), PAINT_MS).unref()
  }

  noted(note: Note): void {
    if (note.kind === 'focus') this.#focused = note.on
    else if (note.kind === 'key') {
      if (note.wish === 'close') this.close()
      else this.#parts.quit()
    }
  }

  ended(lost: boolean): void {
    clearInterval(this.#looking)
    this.destroyed = true
    this.visible = false
    this.raise('closed', {})
    this.#parts.gone(lost)
  }

  async #look(): Promise<void> {
    const { state, bounds } = await this.#read()
    this.#changeState(state)
    const settled = same(bounds, this.#seen)
    this.#seen = bounds
    if (!settled || same(bounds, this.bounds) || state === 'minimized' || state === 'fullscreen') return
    const { width, height } = this.#parts.minimum
    if (bounds.width < width || bounds.height < height) {
      this.#place({ width: Math.max(width, bounds.width), height: Math.max(height, bounds.height) })
      return
    }
    const before = this.bounds
    this.bounds = bounds
    if (bounds.width !== before.width || bounds.height !== before.height) this.raise('resized', bounds)
    if (bounds.x !== before.x || bounds.y !== before.y) this.raise('moved', bounds)
  }

  #changeState(state: State): void {
    const before = this.#state
    this.#state = state
    if ((before === 'fullscreen') !== (state === 'fullscreen')) {
      this.raise('full-screen', { on: state === 'fullscreen' })
    }
    if (this.#away && before === 'minimized' && state !== 'minimized') {
      this.#away = false
      this.visible = true
      this.#parts.activated()
    }
  }

  #bringBack(): void {
    this.#away = false
    this.#state = 'normal'
    this.#place({ windowState: 'normal' })
  }

  async #read(): Promise<{ id: number; state: State; bounds: Bounds }> {
    const { engine, page } = this.#parts
    const { windowId, bounds } = await engine.send('Browser.getWindowForTarget', { targetId: page.targetId })
    const { left: x = 0, top: y = 0, width = 0, height = 0, windowState = 'normal' } = bounds
    return { id: windowId, state: windowState, bounds: { x, y, width, height } }
  }

  #place(bounds: Protocol.Browser.Bounds): void {
    const place = async () => {
      const { id: windowId } = await this.#read()
      await this.#parts.engine.send('Browser.setWindowBounds', { windowId, bounds })
    }
    this.#tell(place())
  }

  /** For what answers nothing: the window may have gone meanwhile, and then there is nothing left to do. */
  #tell(doing: Promise<unknown>): void {
    doing.catch(error => {
      if (!this.destroyed && !this.#parts.engine.ending) log('debug', 'platform.window_missed', { error })
    })
  }
}

const same = (one: Bounds, other: Bounds) =>
  one.x === other.x && one.y === other.y && one.width === other.width && one.height === other.height
