import { join } from 'node:path'
import type { Page, Platform, Window } from '../../platform/contract.ts'
import type { AppInfo } from '../../shared/application.ts'
import { BRAND } from '../../shared/brand.ts'
import {
  APP_MIGRATIONS,
  closeDb,
  ENTITY_MIGRATIONS,
  type EntityStores,
  openDb,
  runMigrations,
} from '../db/index.ts'
import { installIpc } from '../ipc/install-ipc.ts'
import { validateSender } from '../ipc/validate-sender.ts'
import { createLogger, flushLogs, initLogging, MAIN_EVENTS } from '../log/index.ts'
import { classifyUserDataLocation, type PathResolver, prepareUserData } from '../paths/index.ts'
import { MainRuntime } from '../runtime/main-runtime.ts'
import { enforceDevCsp, registerAppSchemeHandler, rendererEntryUrl, rendererOrigin } from '../scheme/index.ts'
import { SettingsStore } from '../settings/index.ts'
import { createMainWindow, loadRenderer } from '../window/main-window.ts'
import { PhaseRunner } from './phase-runner.ts'

const log = createLogger('boot')

/** A started application. */
export interface Running {
  /** Ends what the start began, in the opposite order. */
  stop(): Promise<void>
}

export async function bootstrap(platform: Platform, paths: PathResolver): Promise<Running> {
  const { app, notices, scheme, secrets, updates, utility, windows } = platform
  const phases = new PhaseRunner()
  const built = (part: string) => join(app.folder, 'dist', part)

  await phases.run('resolve-paths', 'path-refused', async () => {
    const location = classifyUserDataLocation(paths.root, app.folder)
    if (!location.accepted) {
      const { reason, detail } = location
      log.error(MAIN_EVENTS.bootRefusedPath, undefined, { reason, path: detail })
      throw new Error(reason)
    }
    await prepareUserData(paths, app.root)
  })
  await phases.run('logging', 'unknown', () =>
    initLogging({
      file: paths.mainLog,
      minLevel: app.packaged ? 'info' : 'debug',
      console: !app.packaged,
    }),
  )

  // The web engine takes longer to start than all that comes before its window is needed.
  const opening = createMainWindow(windows, {
    bridge: built('bridge/index.js'),
    developerTools: !app.packaged,
  })
  opening.catch(() => {}) // The phase that waits for it reports the failure.

  const settings = await phases.run('settings', 'unknown', () => SettingsStore.open(paths.settingsFile))
  const db = await phases.run('db-open', 'db-corrupt', () => ({
    app: openDb({ path: paths.appDb }),
    entities: openDb({ path: paths.entitiesDb }),
  }))
  await phases.run('db-migrate', 'db-migration-failed', () => migrate(db, paths))

  const appPages = new Set<Page>()
  let mainWindow: Window | undefined

  const origin = rendererOrigin(app.packaged)
  const { runtime, detachIpc } = await phases.run('ipc-install', 'unknown', () => {
    const runtime = new MainRuntime({
      paths,
      db,
      settings,
      secrets,
      updates,
      utility,
      notices,
      window: () => mainWindow,
      agentdModule: built('agentd/index.js'),
      appInfo: () => appInfo(platform, paths),
    })
    const trusted = { isAppPage: (page: Page) => appPages.has(page), origin }
    const detachIpc = installIpc(platform, sender => validateSender(sender, trusted), runtime)
    return { runtime, detachIpc }
  })
  const { unregister } = await phases.run('protocol-register', 'unknown', () => {
    if (!app.packaged) enforceDevCsp(scheme, origin)
    return registerAppSchemeHandler(scheme, built('renderer'))
  })

  const window = await phases.run('window-create', 'window-create-failed', () => opening)
  mainWindow = window
  appPages.add(window.page)
  await phases.run('window-ready-to-show', 'window-create-failed', () =>
    loadRenderer(window, rendererEntryUrl(app.packaged), { focus: app.packaged }),
  )
  await phases.optional('agentd-spawn', () => runtime.start())

  return {
    async stop() {
      await runtime.stop()
      detachIpc()
      unregister()
      closeDb(db.app)
      closeDb(db.entities)
      await flushLogs()
    },
  }
}

function migrate({ app, entities }: EntityStores, { backups }: PathResolver): void {
  for (const { error } of [
    runMigrations({
      db: app,
      migrations: APP_MIGRATIONS,
      ledgerTable: 'schema_migrations',
      backupsDir: backups,
    }),
    runMigrations({
      db: entities,
      migrations: ENTITY_MIGRATIONS,
      ledgerTable: 'entity_schema_migrations',
      backupsDir: backups,
    }),
  ]) {
    if (error) throw new Error(error)
  }
}

function appInfo({ app }: Platform, { channel }: PathResolver): AppInfo {
  const { version, packaged, locale, versions } = app
  return {
    appName: BRAND.name,
    version,
    channel,
    platform: process.platform,
    arch: process.arch,
    shellVersion: versions.shell,
    engineVersion: versions.engine,
    runtimeVersion: versions.runtime,
    packaged,
    locale,
  }
}
