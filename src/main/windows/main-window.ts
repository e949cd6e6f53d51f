import type { Window, WindowOptions, Windows } from '../../platform/contract.ts'
import { createLogger, MAIN_EVENTS } from '../log/index.ts'
import { resolveE2EWindowMode } from './e2e-window-mode.ts'
import type { WindowRegistry } from './window-registry.ts'

const MAIN_WINDOW_MIN_WIDTH = 880
const MAIN_WINDOW_MIN_HEIGHT = 600
const TRANSPARENT_BACKGROUND = '#00000000'
const OPAQUE_TEST_BACKGROUND = '#808080'

const isMac = process.platform === 'darwin'
const log = createLogger('window.main')

export interface MainWindowOptions {
  /** The script that gives the page its way to us. */
  bridge: string
  developerTools: boolean
  /** Where the person left it; without a place the system finds one. */
  bounds: { width: number; height: number; x: number | null; y: number | null }
  /** Whether to leave the focus where it is. */
  inactive: boolean
  /** On a Mac, closing the window only hides it, unless the application is quitting. */
  isQuitting: () => boolean
}

/** Opens the window, still empty. It shows itself once its page has drawn something. */
export async function createMainWindow(
  windows: Windows,
  windowRegistry: WindowRegistry,
  { bridge, developerTools, bounds, inactive, isQuitting }: MainWindowOptions,
): Promise<Window> {
  const startedAt = Date.now()
  const { width, height, x, y } = bounds
  const look = mainWindowLook(process.env.ORVO_OPAQUE_CHROME === '1')
  const window = await windows.open({
    bridge,
    developerTools,
    width,
    height,
    ...(x !== null && y !== null && { x, y }),
    minWidth: MAIN_WINDOW_MIN_WIDTH,
    minHeight: MAIN_WINDOW_MIN_HEIGHT,
    look,
  })
  windowRegistry.registerWindow('main', window)
  log.info(MAIN_EVENTS.windowCreated, { vibrancy: 'vibrancy' in look, width, height })

  window.once('painted', () => {
    const mode = resolveE2EWindowMode()
    const focus = !(inactive || mode === 'inactive' || process.env.NODE_ENV === 'test')
    if (mode !== 'hidden') window.show({ focus })
    log.timing(MAIN_EVENTS.windowReadyToShow, startedAt, { visibility: mode === 'hidden' ? mode : 'shown' })
  })
  window.on('closing', close => {
    if (!isMac || isQuitting()) return
    close.prevent()
    window.hide()
    log.info(MAIN_EVENTS.windowClosedToTray)
  })
  installNavigationLogging(window)
  return window
}

/** Brings the window back from wherever it is. */
export function showExistingMainWindow(windowRegistry: WindowRegistry): void {
  const window = windowRegistry.main
  if (window?.minimised) window.restore()
  window?.show()
}

function mainWindowLook(opaque: boolean): WindowOptions['look'] {
  return {
    titleBar: 'hidden',
    ...(isMac && !opaque && { vibrancy: 'menu' }),
    background: opaque ? OPAQUE_TEST_BACKGROUND : TRANSPARENT_BACKGROUND,
  }
}

function installNavigationLogging({ page }: Window): void {
  page.on('load-failed', ({ top, code, url }) => {
    if (top) log.error(MAIN_EVENTS.windowLoadFailed, undefined, { errorCode: code, url })
  })
  page.on('gone', ({ reason, exitCode }) => {
    log.error(MAIN_EVENTS.windowRenderGone, undefined, { reason, exitCode })
  })
}
