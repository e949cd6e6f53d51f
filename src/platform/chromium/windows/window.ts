import { setTimeout } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import type { Bounds, View, Window, WindowEvents } from '../../contract.ts'
import { Emitter, mayPass } from '../../emitter.ts'
import { logIgnored } from '../../log.ts'
import { fireAndForget } from '../cdp/fire-and-forget.ts'
import type { Engine } from '../engines/engine.ts'
import type { ContentScriptEvent } from '../pages/content-script-events.ts'
import { defaultAnswer, type EnginePage, type JavaScriptDialog, type PageOwner } from '../pages/page.ts'
import { EngineView } from '../views/view.ts'
import { ViewMirror } from '../views/view-mirror.ts'

/** DevTools has no event for a window's bounds or state, so they are polled: this often while they may be changing. */
const POLL_MS = 500
/** At the quicker pace the polls alone cost an idle application over a percent of a core. */
const RESTING_POLL_MS = 3000
/** A page that draws nothing, or is minimised, never reports a paint. It counts as painted this long after loading. */
const PAINT_MS = 500

const MINIMISE_RETRY_MS = 200

type State = Protocol.Browser.WindowState

export interface EngineWindowOptions {
  engine: Engine
  page: EnginePage
  minimum: { width: number; height: number }
  /** The person brought the window back from where `hide` had put it. */
  activated(): void
  /** The window has got the keyboard. */
  focused(): void
  /** The person has pressed something in it, or in a view. */
  pressed(): void
  quit(): void
  /** `lost` when the engine has ended unasked. */
  gone(lost: boolean): void
}

export class EngineWindow extends Emitter<WindowEvents> implements Window, PageOwner {
  readonly page: EnginePage
  bounds: Bounds = { x: 0, y: 0, width: 0, height: 0 }
  destroyed = false
  visible = false

  readonly #options: EngineWindowOptions
  #minimum = { width: 0, height: 0 }
  /** The attached views, by the ids of their pages. */
  readonly #mirrors = new Map<number, ViewMirror>()
  #pollTimer: NodeJS.Timeout | undefined
  #pollMs = 0
  #state: State = 'normal'
  #focused = false
  /** The bounds at the last poll: a move or resize has ended once two polls agree. */
  #lastPolled = this.bounds
  #painted = false
  /** Whether `hide` has minimised it. */
  #hidden = false

  private constructor(options: EngineWindowOptions) {
    super()
    this.#options = options
    this.page = options.page
    this.page.owner = this
    this.#pollEvery(POLL_MS)
  }

  static async open(options: EngineWindowOptions): Promise<EngineWindow> {
    const window = new EngineWindow(options)
    const { state, bounds } = await window.#read()
    window.#state = state
    window.bounds = window.#lastPolled = bounds
    // An enlarged screen may have no room for the minimum.
    const { width, height } = options.minimum
    window.#minimum = { width: Math.min(width, bounds.width), height: Math.min(height, bounds.height) }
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
    // A headless engine has no window to show.
    if (this.destroyed || this.#options.engine.hidden) return
    this.visible = true
    if (this.#hidden) this.#bringBack()
    if (focus) this.focus()
    else logIgnored('show without focus')
  }

  /** DevTools cannot hide a window, so this minimises it. */
  hide(): void {
    this.visible = false
    this.#hidden = true
    fireAndForget(this.#minimise())
  }

  focus(): void {
    const { engine, page } = this.#options
    fireAndForget(engine.send('Target.activateTarget', { targetId: page.targetId }))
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

  attach(view: View): void {
    const { page } = view
    if (!(view instanceof EngineView) || this.destroyed || page.destroyed || this.#mirrors.has(page.id))
      return
    this.#mirrors.set(page.id, new ViewMirror(view, this.page, () => this.detach(view)))
  }

  /** A headless page can be captured without being in any window. */
  attachBehind(): void {}

  detach({ page }: View): void {
    this.#mirrors.get(page.id)?.close()
    this.#mirrors.delete(page.id)
  }

  /** Raises `closing`; returns whether nobody prevented it. */
  mayClose(): boolean {
    return mayPass(event => this.raise('closing', event))
  }

  async answerDialog(dialog: JavaScriptDialog): Promise<boolean | null> {
    if (dialog.type === 'beforeunload') return this.page.leaving || this.#closeRequested()
    // In a visible window the engine shows the other dialogs to the person itself.
    return this.#options.engine.hidden ? defaultAnswer(dialog) : null
  }

  /** The person wants to close the window; returns whether it may close. */
  #closeRequested(): boolean {
    // On a Mac the engine's "Quit" reaches us as a request to close the window. Nobody can close a hidden window, so
    // for one it means quit.
    if (process.platform !== 'darwin' || !this.#hidden) return this.mayClose()
    this.#options.quit()
    return false
  }

  painted(): void {
    if (this.#painted) return
    this.#painted = true
    this.raise('painted', {})
    if (!this.#options.engine.hidden) fireAndForget(this.#moveOntoScreen())
  }

  loaded(): void {
    if (!this.#painted) void setTimeout(PAINT_MS, undefined, { ref: false }).then(() => this.painted())
  }

  onContentEvent(event: ContentScriptEvent): void {
    if (event.kind === 'focus' || event.kind === 'resize') this.#pollEvery(POLL_MS)
    if (event.kind === 'focus') {
      this.#focused = event.on
      if (event.on) this.#options.focused()
    } else if (event.kind === 'press') this.#options.pressed()
    else if (event.kind === 'visibility') {
      this.page.hidden = event.hidden
      for (const mirror of this.#mirrors.values()) mirror.restartScreencast()
    } else if (event.kind === 'view-input') this.#mirrors.get(event.view)?.view.input(event.input)
    else if (event.kind === 'key') {
      if (event.command === 'close') this.close()
      else this.#options.quit()
    }
  }

  ended(lost: boolean): void {
    clearInterval(this.#pollTimer)
    for (const { view } of this.#mirrors.values()) this.detach(view)
    this.destroyed = true
    this.visible = false
    this.raise('closed', {})
    this.#options.gone(lost)
  }

  #pollEvery(ms: number): void {
    if (ms === this.#pollMs || this.destroyed) return
    this.#pollMs = ms
    clearInterval(this.#pollTimer)
    this.#pollTimer = setInterval(() => fireAndForget(this.#poll()), ms)
  }

  async #poll(): Promise<void> {
    const { state, bounds } = await this.#read()
    const settled = same(bounds, this.#lastPolled)
    this.#pollEvery(settled && state === this.#state ? RESTING_POLL_MS : POLL_MS)
    this.#changeState(state)
    this.#lastPolled = bounds
    if (!settled || same(bounds, this.bounds) || state === 'minimized' || state === 'fullscreen') return
    const { width, height } = this.#minimum
    if (state === 'normal' && (bounds.width < width || bounds.height < height)) {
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
    if (this.#hidden && before === 'minimized' && state !== 'minimized') {
      this.#hidden = false
      this.visible = true
      this.#options.activated()
    }
  }

  #bringBack(): void {
    this.#hidden = false
    this.#state = 'normal'
    this.#place({ windowState: 'normal' })
  }

  async #read(): Promise<{ id: number; state: State; bounds: Bounds }> {
    const { engine, page } = this.#options
    const { windowId, bounds } = await engine.send('Browser.getWindowForTarget', { targetId: page.targetId })
    const { left: x = 0, top: y = 0, width = 0, height = 0, windowState = 'normal' } = bounds
    return { id: windowId, state: windowState, bounds: { x, y, width, height } }
  }

  /**
   * The screen on which the window was left may have been unplugged, and not every desktop puts it back. This is only for
   * the start: while a window comes back from being minimised, a desktop's animation may have it off the screen.
   */
  async #moveOntoScreen(): Promise<void> {
    const script = '[screen.availLeft, screen.availTop, screen.availWidth, screen.availHeight]'
    const [left, top, width, height] = (await this.page.run(script)) as [number, number, number, number]
    const { x, y, ...size } = (await this.#read()).bounds
    const isOnScreen = x < left + width && x + size.width > left && y < top + height && y + size.height > top
    if (!isOnScreen) await this.#setBounds({ left, top })
  }

  #place(bounds: Protocol.Browser.Bounds): void {
    fireAndForget(this.#setBounds(bounds))
  }

  async #setBounds(bounds: Protocol.Browser.Bounds): Promise<void> {
    const { id: windowId } = await this.#read()
    await this.#options.engine.send('Browser.setWindowBounds', { windowId, bounds })
    this.#pollEvery(POLL_MS)
  }

  /** The engine refuses to minimise a window in full screen, and macOS takes a second to leave that. */
  async #minimise(): Promise<void> {
    if ((await this.#read()).state === 'fullscreen') await this.#setBounds({ windowState: 'normal' })
    while (this.#hidden && !this.destroyed) {
      const { state } = await this.#read()
      if (state === 'minimized') return
      if (state !== 'fullscreen') await this.#setBounds({ windowState: 'minimized' })
      await setTimeout(MINIMISE_RETRY_MS)
    }
  }
}

const same = (one: Bounds, other: Bounds) =>
  one.x === other.x && one.y === other.y && one.width === other.width && one.height === other.height
