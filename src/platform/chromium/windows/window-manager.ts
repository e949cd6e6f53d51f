import { readFile } from 'node:fs/promises'
import type { Page, Window, WindowOptions, Windows } from '../../contract.ts'
import { fault } from '../../fault.ts'
import { logIgnored } from '../../log.ts'
import { blankWindow, type EnginePool } from '../engines/engine-pool.ts'
import type { EngineProfile } from '../engines/profile.ts'
import { EnginePage, type MessageReceiver } from '../pages/page.ts'
import { EngineWindow, type EngineWindowOptions } from './window.ts'

/** When a window over a dialog closes, the main one often has the keyboard before the dialog gets it back. */
const PASSING_FOCUS_MS = 100

/** What Chromium opens on a Mac when its icon in the dock is clicked, since it takes no notice of windows without tabs. */
const NEW_TAB = 'chrome://newtab/'

export interface WindowManagerOptions extends Pick<EngineWindowOptions, 'activated' | 'quit'> {
  receive: MessageReceiver
  engines: EnginePool
  profile: EngineProfile
  version: string
  /** Before the page loads anything. */
  pageMade(page: Page): void
  windowsGone(): void
}

/** Opens the main window; there is never more than one. */
export class WindowManager implements Windows {
  readonly #options: WindowManagerOptions
  #open = false
  #window: EngineWindow | undefined

  constructor(options: WindowManagerOptions) {
    this.#options = options
  }

  async open(options: WindowOptions): Promise<Window> {
    check(options)
    if (this.#open) throw fault('BAD_INPUT', 'The main window is open already.')
    this.#open = true
    try {
      this.#window = await this.#make(options)
      return this.#window
    } catch (error) {
      this.#open = false
      // Else a window without a page may stay on the screen.
      await this.#options.profile.close()
      throw error
    }
  }

  /** Raises `closing` as a quit does; returns whether nobody prevented it. */
  mayClose(): boolean {
    return !this.#window || this.#window.destroyed || this.#window.mayClose()
  }

  async #make(options: WindowOptions): Promise<EngineWindow> {
    const { engines, profile, version, receive, pageMade, activated, quit, windowsGone } = this.#options
    const script = await readFile(options.bridge, 'utf8').catch(error => {
      throw fault('FAILED', `The page's bridge script is missing: ${options.bridge}`, error)
    })
    const running = await engines.startMain(flagsFor(options, engines.colorScheme))
    const { engine, initialTargetId: targetId, pages, internalPages } = running
    profile.running = running
    // The page itself is closed like any other that we did not open.
    engine.on('Target.targetCreated', ({ targetInfo }) => {
      if (targetInfo.url === NEW_TAB) activated()
    })
    const page = await EnginePage.attach({
      engine,
      targetId,
      profile,
      bridge: {
        script,
        versions: { shell: version, engine: engine.version, runtime: process.versions.node },
        developerTools: options.developerTools,
        receive,
      },
    })
    pages.add(page)
    pageMade(page)
    await profile.grantToInterface(engine)
    const window: EngineWindow = await EngineWindow.open({
      engine,
      page,
      minimum: { width: options.minWidth, height: options.minHeight },
      activated,
      focused: () => void setTimeout(() => window.focused && internalPages.bringForward(), PASSING_FOCUS_MS),
      pressed: () => void internalPages.raiseOrReopen(() => window.focused),
      quit,
      gone: lost => {
        this.#open = false
        if (lost) quit()
        // After `endAll` the caller knows that the window is gone, and needs no event.
        else if (!engine.ending) windowsGone()
        void engine.end()
      },
    })
    return window
  }
}

function check({ width, height, minWidth, minHeight, x, y }: WindowOptions): void {
  const sizes = [width, height, minWidth, minHeight]
  const places = [x, y].filter(place => place !== undefined)
  if (sizes.every(size => Number.isInteger(size) && size > 0) && places.every(Number.isInteger)) return
  throw fault('BAD_INPUT', 'A window needs whole sizes above zero, and a whole position or none.')
}

function flagsFor({ width, height, x, y, look }: WindowOptions, colorScheme: string): string[] {
  logIgnored('look.titleBar')
  if (look.vibrancy) logIgnored('look.vibrancy')
  const colour = /^#[\da-f]{6}$/i.exec(look.background)?.[0]
  if (!colour) logIgnored('look.background')
  return [
    blankWindow(colorScheme, colour),
    `--window-size=${width},${height}`,
    ...(x === undefined || y === undefined ? [] : [`--window-position=${x},${y}`]),
    '--class=orvo',
  ]
}
