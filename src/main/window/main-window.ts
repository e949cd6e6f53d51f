/*
 * Opens the application's window and fills it in two steps. createMainWindow opens it without a
 * page and attaches the failure logging, so that a first load that fails is logged too.
 * loadRenderer then takes that window, loads the address and shows it after the first paint.
 */
import type { Window, Windows } from '../../platform/contract.ts'
import { createLogger, MAIN_EVENTS } from '../log/index.ts'

const WIDTH = 1200
const HEIGHT = 800
const MIN_WIDTH = 880
const MIN_HEIGHT = 600
const TRAFFIC_LIGHT_POSITION = { x: 12, y: 14 }
const TRANSPARENT_BACKGROUND = '#00000000'

const log = createLogger('window.main')

export interface MainWindowOptions {
  /** The script that gives the page its way to us. */
  bridge: string
  developerTools: boolean
}

/** Opens the window, still empty. */
export async function createMainWindow(windows: Windows, options: MainWindowOptions): Promise<Window> {
  const isMac = process.platform === 'darwin'
  const window = await windows.open({
    ...options,
    width: WIDTH,
    height: HEIGHT,
    minWidth: MIN_WIDTH,
    minHeight: MIN_HEIGHT,
    look: {
      titleBar: isMac ? 'inset' : 'hidden',
      background: TRANSPARENT_BACKGROUND,
      ...(isMac && { buttons: TRAFFIC_LIGHT_POSITION, vibrancy: 'menu' }),
    },
  })
  // A frame inside the page may fail without an entry here; only a failed top frame costs the
  // window its interface.
  window.page.on('load-failed', ({ top, code, url }) => {
    if (top) log.error(MAIN_EVENTS.windowLoadFailed, undefined, { errorCode: code, url })
  })
  window.page.on('gone', ({ reason, exitCode }) => {
    log.error(MAIN_EVENTS.windowRenderGone, undefined, { reason, exitCode })
  })
  log.info(MAIN_EVENTS.windowCreated, { vibrancy: isMac, width: WIDTH, height: HEIGHT })
  return window
}

/** Shows the window once the interface has drawn something. */
export async function loadRenderer(window: Window, url: string, options: { focus: boolean }): Promise<void> {
  const startedAt = Date.now()
  // Listens before the load begins: a paint during the load would otherwise be missed, and the
  // wait below would never end. If the load fails, the function rejects before it reaches show.
  const painted = new Promise(resolve => window.once('painted', resolve))
  await window.page.load(url)
  await painted
  const visibility = process.env.ORVO_E2E_WINDOW_MODE === 'hidden' ? 'hidden' : 'shown'
  if (visibility === 'shown') window.show(options)
  log.timing(MAIN_EVENTS.windowReadyToShow, startedAt, { visibility })
}
