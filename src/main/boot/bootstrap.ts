import { join } from 'node:path'
import { refuseOtherNode } from '../../node/refuse-other-node.ts'
import type { Bounds } from '../../platform/contract.ts'
import { createLogger, initLogging, MAIN_EVENTS } from '../log/index.ts'
import {
  classifyUserDataLocation,
  isForeignFolder,
  type PathResolver,
  prepareUserData,
} from '../paths/index.ts'
import { BootLedger } from '../recovery/index.ts'
import type { MainRuntime } from '../runtime/main-runtime.ts'
import { enforceDevCsp, registerAppSchemeHandler, rendererEntryUrl, rendererOrigin } from '../scheme/index.ts'
import { readStoredWindow } from '../settings/stored-window.ts'
import { createMainWindow } from '../windows/index.ts'
import { BootFailure } from './phase-runner.ts'
import type { ServiceOptions } from './services.ts'
import type { ShutdownStep } from './shutdown-step.ts'

const COLD_LAUNCH_BUDGET_MS = 2000
const STARTUP_STALL_MS = 10_000

const log = createLogger('boot')

export interface BootOptions extends ServiceOptions {
  isQuitting: () => boolean
}

/** An application whose window shows. */
export interface Booted {
  runtime: MainRuntime
  /** Ends what the boot has brought up. */
  shutdownSteps: ShutdownStep[]
  /** Starts what the window did not have to wait for. */
  finish(): Promise<void>
}

export async function bootstrap(options: BootOptions): Promise<Booted> {
  const { platform, paths, phases, windowRegistry, isQuitting, recover } = options
  const { app, scheme, windows } = platform
  const startedAt = performance.now()
  const elapsedMs = () => Math.round(performance.now() - startedAt)
  const built = (part: string) => join(app.folder, 'dist', part)

  await phases.run('check-node', 'unknown', () => refuseOtherNode(app.folder))
  await phases.run('resolve-paths', 'path-refused', async () => {
    refuseUnsafe(paths, app.folder)
    await app.lockRoot()
    await prepareUserData(paths, app.root)
  })
  await phases.run('logging', 'unknown', () =>
    initLogging({
      file: paths.mainLog,
      minLevel: app.packaged ? 'info' : 'debug',
      console: !app.packaged,
    }),
  )
  const ledger = await phases.run('boot-ledger', 'unknown', () => {
    phases.ledger = BootLedger.open(paths.bootLedgerFile, app.version)
    if (!isQuitting()) beginAttempt(phases.ledger)
    return phases.ledger
  })
  // A start that the person quits has not failed, however early they do.
  app.on('quit-asked', () => ledger.withdrawAttempt())

  const { bounds, scheme: colorScheme } = await readStoredWindow(paths.settingsFile)
  app.setColorScheme(colorScheme)
  const openWindow = () => {
    const opening = createMainWindow(windows, windowRegistry, {
      bridge: built('bridge/index.js'),
      developerTools: !app.packaged,
      bounds,
      inactive: !app.packaged,
      isQuitting,
    })
    opening.catch(() => {}) // The phase that waits for it reports the failure.
    return opening
  }
  // The web engine takes longest to start: whatever it does not need is loaded and done meanwhile.
  let opening = openWindow()
  const { bootServices } = await import('./services.ts')
  const { settings, runtime, readOnly, stopSteps, storageSteps } = await bootServices({
    ...options,
    async recover(failure) {
      await recover(failure)
      // The recovery dialog has closed the first window, so another is opened.
      opening = openWindow()
    },
  })
  settings.subscribe(({ appearance }) => app.setColorScheme(appearance.scheme))
  const { unregister } = await phases.run('protocol-register', 'unknown', () => {
    if (!app.packaged) enforceDevCsp(scheme, rendererOrigin(app.packaged))
    return registerAppSchemeHandler(scheme, built('renderer'))
  })

  const window = await phases.run('window-create', 'window-create-failed', () => opening)
  const keepBounds = ({ width, height, x, y }: Bounds) => settings.update({ window: { width, height, x, y } })
  window.on('resized', keepBounds)
  window.on('moved', keepBounds)

  window.page.once('gone', () => ledger.confirmFailure())
  const stalled = setTimeout(() => {
    ledger.confirmFailure()
    log.error(MAIN_EVENTS.bootStalled, undefined, { lastPhase: phases.lastPhase, elapsedMs: elapsedMs() })
  }, STARTUP_STALL_MS)
  try {
    await phases.run('window-ready-to-show', 'window-create-failed', async () => {
      const painted = new Promise(resolve => window.once('painted', resolve))
      await Promise.all([painted, window.page.load(rendererEntryUrl(app.packaged))])
    })
  } finally {
    clearTimeout(stalled)
  }
  const firstPaintMs = elapsedMs()
  const withinBudget = firstPaintMs <= COLD_LAUNCH_BUDGET_MS
  log.info(MAIN_EVENTS.bootReady, { firstPaintMs, withinBudget, budgetMs: COLD_LAUNCH_BUDGET_MS })

  return {
    runtime,
    shutdownSteps: [
      { name: 'windows', work: () => window.clear('closing') },
      ...stopSteps,
      { name: 'protocol', work: unregister },
      ...storageSteps,
    ],
    async finish() {
      const works = await phases.optional('agentd-spawn', () => runtime.start())
      await phases.optional('updater-start', () => runtime.updater.start())
      // By now a purge may have deleted the ledger, and its folder has to stay empty.
      if (!isQuitting()) await phases.run('ready', 'unknown', () => ledger.markGood())
      if (!works || readOnly) {
        log.warn(MAIN_EVENTS.bootDegraded, { reason: 'agentd-unavailable-or-db-read-only' })
      }
    },
  }
}

function refuseUnsafe(paths: PathResolver, appFolder: string): void {
  const location = classifyUserDataLocation(paths.root, appFolder)
  if (!location.accepted) {
    const { reason, detail } = location
    log.error(MAIN_EVENTS.bootRefusedPath, undefined, { reason, path: detail })
    throw new Error(reason)
  }
  if (isForeignFolder(paths)) {
    throw new BootFailure('resolve-paths', 'folder-foreign', new Error('the data folder holds foreign files'))
  }
}

function beginAttempt(ledger: BootLedger): void {
  if (!ledger.inBootLoop) {
    ledger.beginAttempt()
    return
  }
  const { consecutiveFailures } = ledger.snapshot
  log.error(MAIN_EVENTS.ledgerBootLoop, undefined, { consecutiveFailures })
  throw new BootFailure('boot-ledger', 'boot-loop', new Error(`${consecutiveFailures} starts have failed`))
}
