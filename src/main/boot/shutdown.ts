import { within } from '../../node/within.ts'
import type { Platform } from '../../platform/contract.ts'
import { createLogger, flushLogs, MAIN_EVENTS } from '../log/index.ts'
import type { PathResolver } from '../paths/index.ts'
import { runStep, type ShutdownStep } from './shutdown-step.ts'

/** Whatever its steps do, the application does not take longer to end. */
const SHUTDOWN_BUDGET_MS = 4000
/** How long the last log lines may take: a disk that hangs must not block the exit. */
const LOG_FLUSH_BUDGET_MS = 200

const log = createLogger('main')

/** The ways out of the application. They share one orderly end, and each leads to the process's exit. */
export class Shutdown {
  /** Ends what the boot has brought up, in this order. */
  steps: readonly ShutdownStep[] = []
  readonly #platform: Pick<Platform, 'app' | 'profiles'>
  readonly #paths: PathResolver
  #phase: 'running' | 'awaiting-update-quit' | 'cleaning' = 'running'
  #cleaned: Promise<void> | undefined
  #purged: Promise<void> | undefined
  #quitAsked = false

  constructor(platform: Pick<Platform, 'app' | 'profiles'>, paths: PathResolver) {
    this.#platform = platform
    this.#paths = paths
  }

  get isQuitting(): boolean {
    return this.#phase !== 'running'
  }

  /** An installer is about to quit the application, or has given up. Its windows must really close. */
  expectUpdate(expected: boolean): void {
    if (expected && this.#phase === 'running') this.#phase = 'awaiting-update-quit'
    if (!expected && this.#phase === 'awaiting-update-quit' && !this.#cleaned) this.#phase = 'running'
  }

  async quit(): Promise<void> {
    this.#quitAsked = true
    // Wait for a purge under way, or half of the person's data would stay behind.
    await this.#purged
    await this.#cleanUp()
    await this.#platform.app.exit(0)
  }

  /** Ends the application in good order, and starts it anew. */
  restart(): void {
    this.#platform.app.relaunch()
    void this.quit()
  }

  /** Deletes all local data and starts anew. */
  purge(): void {
    if (!this.isQuitting) this.#purged ??= this.#runPurge()
  }

  async #runPurge(): Promise<void> {
    const { app, profiles } = this.#platform
    log.warn(MAIN_EVENTS.purgeBegan)
    await runStep({ name: 'purge-browser-state', work: () => profiles.clearApp(), budgetMs: 2000 })
    await this.#cleanUp()
    try {
      // A web engine that still runs would write its profile back.
      await app.endEngines()
      const { deleteLocalData } = await import('../documents/deletion/delete-local-data.ts')
      const { removed, failed, keptPendingMarker } = await deleteLocalData(this.#paths)
      log.info(MAIN_EVENTS.purgeComplete, { removed, failed: failed.length, keptPendingMarker })
    } catch (error) {
      log.error(MAIN_EVENTS.purgeComplete, error, { removed: 0 })
    }
    if (!this.#quitAsked) app.relaunch()
    await app.exit(0)
  }

  #cleanUp(): Promise<void> {
    this.#cleaned ??= this.#runShutdown()
    return this.#cleaned
  }

  async #runShutdown(): Promise<void> {
    if (this.#phase === 'running') this.#phase = 'cleaning'
    const startedAt = Date.now()
    log.info(MAIN_EVENTS.shutdownBegan, { phase: this.#phase })
    const inOrder = async () => {
      for (const step of this.steps) await runStep(step)
      await runStep({ name: 'logs', work: flushLogs })
    }
    if ((await within(SHUTDOWN_BUDGET_MS, inOrder())) === null) {
      log.error(MAIN_EVENTS.shutdownTimedOut, undefined, { budgetMs: SHUTDOWN_BUDGET_MS })
    }
    log.timing(MAIN_EVENTS.shutdownComplete, startedAt)
    await within(LOG_FLUSH_BUDGET_MS, flushLogs())
  }
}
