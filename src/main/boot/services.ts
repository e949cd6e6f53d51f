/*
 * Brings up what works behind the window in a fixed order: settings, then databases, then the
 * runtime over both, and IPC last, because it is installed on that runtime. The stages go through
 * the phase runner, so a failure reaches the caller as a `BootFailure`; `recover` is handed to the
 * databases alone, which can go on read-only. What comes back carries its own teardown, as two
 * lists of steps for the shutdown.
 */
import { join } from 'node:path'
import type { Platform } from '../../platform/contract.ts'
import type { AppInfo } from '../../shared/application.ts'
import { BRAND } from '../../shared/brand.ts'
import { installIpc } from '../ipc/install-ipc.ts'
import type { PathResolver } from '../paths/index.ts'
import { MainRuntime } from '../runtime/main-runtime.ts'
import { SettingsStore } from '../settings/index.ts'
import type { ValidateSender, WindowRegistry } from '../windows/index.ts'
import { bootDatabases, closeDatabases } from './databases.ts'
import type { BootFailure, PhaseRunner } from './phase-runner.ts'
import type { ShutdownStep } from './shutdown-step.ts'

export interface ServiceOptions {
  platform: Platform
  paths: PathResolver
  phases: PhaseRunner
  windowRegistry: WindowRegistry
  validateSender: ValidateSender
  /** Asks the person about a failure; settles when they want to go on with what can still be read. */
  recover: (failure: BootFailure) => Promise<void>
}

export interface BootedServices {
  settings: SettingsStore
  runtime: MainRuntime
  /** Whether nothing can be written to the databases. */
  readOnly: boolean
  /** The shutdown's steps that end all work, and those that then put what is stored in order. */
  stopSteps: ShutdownStep[]
  storageSteps: ShutdownStep[]
}

/** Brings up all that works behind the window. */
export async function bootServices(options: ServiceOptions): Promise<BootedServices> {
  const { platform, paths, phases, windowRegistry, validateSender, recover } = options
  const settings = await phases.run('settings', 'unknown', () => SettingsStore.open(paths.settingsFile))
  // Not wrapped in a phase here, since it runs "db-open" and "db-migrate" itself. It may wait for
  // the person's answer in between.
  const db = await bootDatabases(phases, paths, recover)
  const { runtime, detachIpc } = await phases.run('ipc-install', 'unknown', () => {
    const runtime = new MainRuntime({
      paths,
      db,
      settings,
      platform,
      windowRegistry,
      agentdModule: join(platform.app.folder, 'dist/agentd/index.js'),
      // A function, so that the update channel is read from the settings when it is asked for; a
      // value built here would keep the channel of the start.
      appInfo: () => appInfo(platform, settings),
    })
    return { runtime, detachIpc: installIpc(platform, validateSender, runtime) }
  })
  // Work has to end before storage closes, since the runtime holds both `db` and `settings`. The
  // budgets of 2500 and 200 ms leave 1300 of the shutdown's 4000 ms for the steps that have none.
  return {
    settings,
    runtime,
    readOnly: db.app.readOnly,
    stopSteps: [
      { name: 'agent-runtime', work: () => runtime.stop(), budgetMs: 2500 },
      { name: 'ipc', work: detachIpc },
    ],
    storageSteps: [
      { name: 'settings', work: () => settings.flush(), budgetMs: 200 },
      { name: 'database', work: () => closeDatabases(db) },
    ],
  }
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
