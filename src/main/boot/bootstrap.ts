import { join } from 'node:path'
import type { Platform } from '../../platform/contract.ts'
import type { AppInfo } from '../../shared/application.ts'
import { BRAND } from '../../shared/brand.ts'
import { installIpc } from '../ipc/install-ipc.ts'
import { createLogger, initLogging, MAIN_EVENTS } from '../log/index.ts'
import { classifyUserDataLocation, type PathResolver, prepareUserData } from '../paths/index.ts'
import { BootLedger } from '../recovery/index.ts'
import { MainRuntime } from '../runtime/main-runtime.ts'
import { enforceDevCsp, registerAppSchemeHandler, rendererEntryUrl, rendererOrigin } from '../scheme/index.ts'
import { SettingsStore } from '../settings/index.ts'
import { createMainWindow, type ValidateSender, type WindowRegistry } from '../windows/index.ts'
import { bootDatabases, closeDatabases } from './databases.ts'
import { BootFailure, type PhaseRunner } from './phase-runner.ts'
import type { ShutdownStep } from './shutdown-step.ts'

const COLD_LAUNCH_BUDGET_MS = 2000
const STARTUP_STALL_MS = 10_000

const log = createLogger('boot')

export interface BootOptions {
  platform: Platform
  paths: PathResolver
  phases: PhaseRunner
  surfaces: WindowRegistry
  validateSender: ValidateSender
  isQuitting: () => boolean
  /** Asks the person about a failure; settles when they want to go on with what can still be read. */
  recover: (failure: BootFailure) => Promise<void>
}

/** An application whose window shows. */
export interface Booted {
  runtime: MainRuntime
  /** Ends what the boot has brought up. */
  shutdownSteps: ShutdownStep[]
  /** Starts what the window did not have to wait for; answers whether everything works. */
  finish(): Promise<boolean>
}

export async function bootstrap(options: BootOptions): Promise<Booted> {
  const { platform, paths, phases, surfaces, validateSender, isQuitting, recover } = options
  const { app, notices, scheme, secrets, updates, utility, windows } = platform
  const startedAt = performance.now()
  const elapsedMs = () => Math.round(performance.now() - startedAt)
  const built = (part: string) => join(app.folder, 'dist', part)

  await phases.run('resolve-paths', 'path-refused', async () => {
    refuseUnsafe(paths.root, app.folder)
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
    beginAttempt(phases.ledger)
    return phases.ledger
  })
  const settings = await phases.run('settings', 'unknown', () => SettingsStore.open(paths.settingsFile))
  const db = await bootDatabases(phases, paths, recover)

  // The web engine takes longer to start than all that can be done meanwhile.
  const opening = createMainWindow(windows, surfaces, {
    bridge: built('bridge/index.js'),
    developerTools: !app.packaged,
    bounds: settings.current.window,
    onBoundsChanged: ({ width, height, x, y }) => settings.update({ window: { width, height, x, y } }),
    inactive: !app.packaged,
    isQuitting,
  })
  opening.catch(() => {}) // The phase that waits for it reports the failure.

  const { runtime, detachIpc } = await phases.run('ipc-install', 'unknown', () => {
    const runtime = new MainRuntime({
      paths,
      db,
      settings,
      secrets,
      updates,
      utility,
      notices,
      window: () => surfaces.main,
      agentdModule: built('agentd/index.js'),
      appInfo: () => appInfo(platform, settings),
    })
    return { runtime, detachIpc: installIpc(platform, validateSender, runtime) }
  })
  const { unregister } = await phases.run('protocol-register', 'unknown', () => {
    if (!app.packaged) enforceDevCsp(scheme, rendererOrigin(app.packaged))
    return registerAppSchemeHandler(scheme, built('renderer'))
  })

  const window = await phases.run('window-create', 'window-create-failed', () => opening)
  const stalled = setTimeout(() => {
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

  // Who quits now has seen the window: that is no failed start, unless the page is what failed.
  const forgetQuit = app.on('quit-asked', () => ledger.withdrawAttempt())
  window.page.once('gone', forgetQuit)

  return {
    runtime,
    shutdownSteps: [
      { name: 'windows', work: () => window.clear('closing') },
      { name: 'agent-runtime', work: () => runtime.stop(), budgetMs: 2500 },
      { name: 'ipc', work: detachIpc },
      { name: 'protocol', work: unregister },
      { name: 'settings', work: () => settings.flush(), budgetMs: 200 },
      { name: 'database', work: () => closeDatabases(db) },
    ],
    async finish() {
      const works = await phases.optional('agentd-spawn', () => runtime.start())
      await phases.optional('updater-start', () => runtime.updater.start())
      // By now a purge may have deleted the ledger, and its folder has to stay empty.
      if (!isQuitting()) await phases.run('ready', 'unknown', () => ledger.markGood())
      return works && !db.app.readOnly
    },
  }
}

function refuseUnsafe(root: string, appFolder: string): void {
  const location = classifyUserDataLocation(root, appFolder)
  if (location.accepted) return
  const { reason, detail } = location
  log.error(MAIN_EVENTS.bootRefusedPath, undefined, { reason, path: detail })
  throw new Error(reason)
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

function appInfo({ app }: Platform, settings: SettingsStore): AppInfo {
  const { version, packaged, locale, versions } = app
  return {
    appName: BRAND.name,
    version,
    channel: settings.current.updates.channel,
    platform: process.platform,
    arch: process.arch,
    shellVersion: versions.shell,
    engineVersion: versions.engine,
    runtimeVersion: versions.runtime,
    packaged,
    locale,
  }
}
