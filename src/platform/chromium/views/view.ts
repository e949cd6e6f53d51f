import { isDeepStrictEqual } from 'node:util'
import type { Bounds, Clipboard, Dialogs, Nothing, View } from '../../contract.ts'
import { Emitter } from '../../emitter.ts'
import { fireAndForget } from '../cdp/fire-and-forget.ts'
import type { ContentScriptEvent } from '../pages/content-script-events.ts'
import { defaultAnswer, type EnginePage, type JavaScriptDialog, type PageOwner } from '../pages/page.ts'
import { dispatchInput } from './dispatch-input.ts'
import { askPerson, siteOf } from './page-dialogs.ts'
import type { Picture } from './screencast.ts'
import type { ViewInput } from './view-input.ts'

/** What a view needs to serve the person who uses it. */
export interface ViewServices {
  dialogs: Dialogs
  clipboard: Clipboard
}

/** A size in CSS pixels, and the device pixels for each. */
type Layout = { width: number; height: number; scale: number }

/** A view that nobody sees is never laid out smaller than this, so that a script reads a page of a usual shape. */
const MIN_UNSEEN = { width: 320, height: 240 }
const DEFAULT_LAYOUT: Layout = { width: 1280, height: 800, scale: 1 }
/** Enough for "Are you sure?" and "Done". A page that opens dialogs in a loop must not hold the person for ever. */
const DIALOGS_PER_INPUT = 3
/** A page that has asked so often with nobody looking is in a loop, and could not even be left. */
const MAX_UNSEEN_DIALOGS = 50
/** Else an engine that never gives quite the size would be told it again at every picture of a page that moves. */
const MAX_CORRECTIONS = 10
/** Time for what the last click began, and for a dialog of ours that covers the page for a moment. */
const REST_DELAY_MS = 10_000

/**
 * A web page embedded in the main window. One Chromium cannot draw another's page, so the view lives in its profile's
 * headless engine, and a `ViewMirror` shows its pictures in the window and brings the person's input back. This class
 * is the headless end: the page's size, that input, and the dialogs that the page opens.
 */
export class EngineView extends Emitter<{ placed: Nothing }> implements View, PageOwner {
  readonly page: EnginePage
  bounds: Bounds = { x: 0, y: 0, width: 0, height: 0 }

  readonly #services: ViewServices
  #inUse = false
  #shown = false
  /** Shown, in a window that is neither minimised nor covered. */
  #seen = false
  #activity: { drawn: boolean; focused: boolean } | undefined
  #restTimer: NodeJS.Timeout | undefined
  #pixelRatio = 1
  /** What the engine was last told. */
  #layout: Layout | undefined
  /** How often in a row the engine was told this layout's size again, because a picture came in another one. */
  #corrections = 0
  /**
   * How many dialogs the page may still show the person, and how many windows it may ask for. Their input refills both,
   * and a script's empties them.
   */
  #dialogsLeft = 0
  #windowsLeft = 0

  private constructor(page: EnginePage, services: ViewServices) {
    super()
    this.page = page
    this.#services = services
    page.owner = this
  }

  static async create(page: EnginePage, services: ViewServices): Promise<EngineView> {
    const view = new EngineView(page, services)
    // A headless page never has the focus: without this it shows no caret and fires no focus events.
    await Promise.all([
      view.#layOut(),
      page.session.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
    ])
    return view
  }

  /** The device pixels for each CSS pixel of the page. */
  get scale(): number {
    return this.#layout?.scale ?? 1
  }

  setBounds(bounds: Bounds): void {
    this.bounds = { ...bounds }
    fireAndForget(this.#layOut())
    this.raise('placed', {})
  }

  setInUse(inUse: boolean): void {
    this.#inUse = inUse
    this.#wakeOrRest()
  }

  /** The view shows in a window with this pixel ratio, which may itself be hidden. */
  show(pixelRatio: number, seen: boolean): void {
    this.#shown = true
    this.#seen = seen
    this.#pixelRatio = pixelRatio
    this.#wakeOrRest()
    fireAndForget(this.#layOut())
  }

  hide(): void {
    this.#shown = false
    this.#seen = false
    this.#wakeOrRest()
    this.automated()
    fireAndForget(this.#layOut())
  }

  input(input: ViewInput): void {
    if (input.type === 'text' || ('action' in input && input.action === 'down')) {
      this.#dialogsLeft = DIALOGS_PER_INPUT
      this.#windowsLeft = 1
    }
    fireAndForget(dispatchInput(this.page.session, input, this.scale))
  }

  /** Tells the engine the page's size again if this picture came in another one, and returns whether it did. */
  correctSize({ width, height }: Picture): boolean {
    const isRight = isDeepStrictEqual({ width, height }, this.#visibleSize)
    this.#corrections = isRight ? 0 : this.#corrections + 1
    if (isRight || this.#corrections > MAX_CORRECTIONS) return false
    fireAndForget(this.#setVisibleSize())
    return true
  }

  automated(): void {
    this.#dialogsLeft = 0
    this.#windowsLeft = 0
  }

  mayOpenWindow(): boolean {
    return this.#windowsLeft-- > 0
  }

  async answerDialog(dialog: JavaScriptDialog): Promise<boolean> {
    if (this.#mayAskPerson()) return askPerson(this.#services.dialogs, dialog)
    // It counts on below zero. Between two dialogs the engine carries out no other command, not even one to end a script.
    if (this.#dialogsLeft < -MAX_UNSEEN_DIALOGS) fireAndForget(this.page.session.send('Page.crash'))
    const accept = defaultAnswer(dialog)
    if (!accept) this.page.raise('question-declined', { question: dialog.message })
    return accept
  }

  async chooseFiles(): Promise<string[]> {
    if (!this.#mayAskPerson()) return []
    return this.#services.dialogs.chooseFiles({
      title: `Upload to ${siteOf(this.page.url)}`,
      button: 'Choose',
    })
  }

  onContentEvent(event: ContentScriptEvent): void {
    // The headless engine has a clipboard of its own. Only the person's copying may reach the real one.
    if (event.kind === 'copied' && this.#dialogsLeft > 0) {
      fireAndForget(this.#services.clipboard.writeText(event.text))
    }
  }

  #mayAskPerson(): boolean {
    return this.#dialogsLeft-- > 0
  }

  /**
   * A headless engine draws a moving page 60 times a second, whether or not somebody sees it. In a minimised window and
   * without the emulated focus it draws nothing. With the focus it still draws once a second, but open menus stay open;
   * so the focus stays while only our own window is hidden: the person may just be looking up a code for the page.
   */
  #wakeOrRest(): void {
    const drawn = this.#inUse || this.#seen
    const focused = drawn || this.#shown
    if (isDeepStrictEqual({ drawn, focused }, this.#activity)) return
    this.#activity = { drawn, focused }
    const { session } = this.page
    const apply = async () => {
      fireAndForget(session.send('Emulation.setFocusEmulationEnabled', { enabled: focused }))
      const { windowId } = await session.send('Browser.getWindowForTarget')
      const windowState = drawn ? 'normal' : 'minimized'
      await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState } })
      await this.#setVisibleSize()
    }
    clearTimeout(this.#restTimer)
    if (drawn) fireAndForget(apply())
    else this.#restTimer = setTimeout(() => fireAndForget(apply()), REST_DELAY_MS).unref()
  }

  async #layOut(): Promise<void> {
    const { width, height } = this.bounds
    const fits = this.#shown || (width >= MIN_UNSEEN.width && height >= MIN_UNSEEN.height)
    const layout = fits ? { width, height, scale: this.#pixelRatio } : DEFAULT_LAYOUT
    if (isDeepStrictEqual(layout, this.#layout)) return
    this.#layout = layout
    this.#corrections = 0
    await Promise.all([
      this.page.session.send('Emulation.setDeviceMetricsOverride', {
        ...layout,
        deviceScaleFactor: layout.scale,
        mobile: false,
        dontSetVisibleSize: true,
      }),
      this.#setVisibleSize(),
    ])
  }

  /** A screencast ignores `deviceScaleFactor`. To be sharp, the page is also magnified, into a window as much larger. */
  get #visibleSize(): { width: number; height: number } {
    const { width, height, scale } = this.#layout ?? DEFAULT_LAYOUT
    return { width: Math.round(width * scale), height: Math.round(height * scale) }
  }

  /**
   * The page is larger than the window in which the engine keeps it. On a Mac Chromium gives it that window's size again
   * whenever it lays the window out. Then only the page's top left corner shows, until the engine is told the size anew.
   */
  #setVisibleSize(): Promise<unknown> {
    return this.page.session.send('Emulation.setVisibleSize', this.#visibleSize)
  }
}
