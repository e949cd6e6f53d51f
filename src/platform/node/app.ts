import { spawn } from 'node:child_process'
import { closeSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { BRAND } from '../../shared/brand.ts'
import type { App, AppEvents } from '../contract.ts'
import { Emitter, mayPass } from '../emitter.ts'
import { fault } from '../fault.ts'
import { log, logIgnored } from '../log.ts'
import { ignoreDebuggerSignal } from './debugger-signal.ts'
import type { Start } from './single-instance-lock.ts'
import type { SystemPaths } from './system-paths.ts'

const LINK_PREFIX = `${BRAND.urlScheme}://`

export interface AppParts {
  build: { packaged: boolean; version: string; folder: string }
  paths: SystemPaths
  /** "" until one has run. */
  engineVersion(): string
  /** Asks the open windows whether they may close. */
  windowsMayClose(): boolean
  endEngines(): Promise<void>
  killUtilities(): void
}

/** The life of the main process, from its start to its exit. */
export class AppLife extends Emitter<AppEvents> implements App {
  readonly packaged: boolean
  readonly version: string
  readonly folder: string
  root = ''
  /** Whether the engines are to write crash dumps into the root. */
  dumps = false
  /** As CSS has it. */
  colorScheme = 'light dark'

  readonly #parts: AppParts
  readonly #started: Promise<void>
  #claim: Promise<(() => void) | null> | undefined
  #unlockRoot: (() => void) | null = null
  #leaving: Promise<never> | undefined
  #relaunch = false
  #hungUp = false

  constructor(parts: AppParts) {
    super()
    this.#parts = parts
    this.packaged = parts.build.packaged
    this.version = parts.build.version
    this.folder = parts.build.folder
    for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, () => this.quit())
    ignoreDebuggerSignal()
    process.on('SIGHUP', () => {
      this.#hungUp = true
    })
    // With the terminal closed every write raises an error, and logging that error would raise the next.
    for (const output of [process.stdout, process.stderr]) output.on('error', () => {})
    this.#started = this.#start()
  }

  get holdsRoot(): boolean {
    return this.#unlockRoot !== null
  }

  /** Computed on demand: the first use of `Intl` is slow enough to delay the start. */
  get locale(): string {
    const { language, region } = new Intl.Locale(Intl.DateTimeFormat().resolvedOptions().locale).maximize()
    return `${language}-${region}`
  }

  get versions() {
    return { shell: this.version, engine: this.#parts.engineVersion(), runtime: process.versions.node }
  }

  whenReady(): Promise<void> {
    return this.#started
  }

  appDataFolder(): string {
    return this.#parts.paths.appData
  }

  setRoot(path: string): void {
    this.root = path
  }

  setIdentity(identity: Parameters<App['setIdentity']>[0]): void {
    const { name, ...others } = identity
    if (name !== undefined) process.title = name
    for (const option of Object.keys(others)) logIgnored(option)
  }

  async claimSingle(): Promise<boolean> {
    const start = { argv: process.argv, cwd: process.cwd() }
    const onSecondStart = (second: Start) => this.raise('second-start', second)
    // Imported late, like all that needs the SQLite library: where that does not load, a box can still say so.
    this.#claim ??= import('./single-instance-lock.ts')
      .then(({ claimSingle }) => claimSingle(this.#parts.paths.cache, this.root, start, onSecondStart))
      .catch(error => {
        // Start without the lock rather than not at all: `lockRoot` still stops a second one, and says so.
        log('error', 'platform.claim_failed', { error })
        return () => {}
      })
    return (await this.#claim) !== null
  }

  async lockRoot(): Promise<void> {
    // Where the engine keeps its data anyway: a file beside it would make a new data folder look like somebody's own.
    const folder = join(this.root, 'Partitions/orvo-app')
    try {
      const { lockFile } = await import('./file-lock.ts')
      mkdirSync(folder, { recursive: true, mode: 0o700 })
      this.#unlockRoot = lockFile(join(folder, 'orvo.lock'))
    } catch (error) {
      // The disk may be full or closed to writing. The boot finds out whether Orvo can work on it, and says why not.
      log('error', 'platform.root_not_locked', { error })
      return
    }
    if (!this.#unlockRoot)
      throw fault('PROFILE_BUSY', `Another ${BRAND.name} is running on this data folder.`)
  }

  setColorScheme(scheme: Parameters<App['setColorScheme']>[0]): void {
    this.colorScheme = scheme === 'system' ? 'light dark' : scheme
  }

  keepDumps(): void {
    this.dumps = true
  }

  quit(): void {
    if (this.#leaving) return
    if (!mayPass(event => this.raise('quit-asked', event))) return
    if (this.#parts.windowsMayClose()) void this.exit(0)
  }

  exit(code: number): Promise<never> {
    this.#leaving ??= this.#leave(code)
    return this.#leaving
  }

  relaunch(): void {
    this.#relaunch = true
  }

  endEngines(): Promise<void> {
    return this.#parts.endEngines()
  }

  async #start(): Promise<void> {
    await nextTurn()
    // The entry module awaits the single-instance lock, and registers more listeners after it.
    await this.#claim
    await nextTurn()
    // A process that lost the lock is exiting, and must not begin to boot meanwhile.
    await this.#leaving
    for (const url of process.argv.filter(argument => argument.startsWith(LINK_PREFIX)))
      this.raise('link', { url })
  }

  async #leave(code: number): Promise<never> {
    try {
      await this.#parts.endEngines()
      // Killed last, so that their supervisor has no time left to restart them.
      this.#parts.killUtilities()
      // Release both locks before the relaunched process asks for them.
      this.#unlockRoot?.()
      const release = await this.#claim
      release?.()
    } catch (error) {
      log('error', 'platform.exit_incomplete', { error })
    }
    if (this.#relaunch) {
      // Orvo itself starts again: it gets the whole environment, the person's keys included.
      spawn(process.execPath, [...process.execArgv, ...process.argv.slice(1)], {
        detached: true,
        stdio: 'ignore',
      }).unref()
    }
    if (this.#hungUp) {
      // On exit Node restores the terminal's settings, and aborts if the terminal is gone.
      for (const stream of [0, 1, 2]) closeSync(stream)
    }
    return process.exit(code)
  }
}

const nextTurn = () => new Promise(resolve => setImmediate(resolve))
