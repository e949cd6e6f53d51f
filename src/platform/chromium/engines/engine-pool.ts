import { mkdirSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { isRunning } from '../../../node/process-groups.ts'
import { BRAND } from '../../../shared/brand.ts'
import type { PlatformError } from '../../contract.ts'
import { fault } from '../../fault.ts'
import { log } from '../../log.ts'
import {
  createInternalPages,
  type InternalPage,
  type InternalPageOptions,
  type InternalPages,
} from '../dialogs/internal-pages.ts'
import type { AppScheme } from '../network/app-scheme.ts'
import { interceptRequests } from '../network/request-interception.ts'
import { type Engine, type EngineOptions, startEngine } from './engine.ts'
import { findEngines, HOW_TO_GET_AN_ENGINE } from './find-engines.mjs'
import { PageRegistry } from './page-registry.ts'
import { makeProfileFolder, NO_PRECONNECTS, WEB_SCHEMES_ONLY } from './profile-folder.ts'
import { removeStaleLock } from './profile-singleton.ts'

/** The application's engines, as dialogs, clipboard and notifications use them. */
export interface Engines {
  /** "" until an engine has run. */
  readonly version: string
  /** The Chromium that runs, once one has started. */
  readonly program: string | undefined
  /** Whether `openInternalPage` would find an engine running and need not start one. */
  readonly running: boolean
  /** That of the pages that the platform draws itself, as CSS has it. */
  readonly colorScheme: string
  /**
   * Opens a page in the main window's engine or, while there is none, in a temporary engine started for dialogs. Fails
   * with NO_ENGINE, or with NO_DISPLAY when the page needs a window and there is no display.
   */
  openInternalPage(options: InternalPageOptions): Promise<InternalPage>
  /** Opens the dialog that waits for an answer anew, in front of all other windows, if there is no main window yet. */
  reopenLoneDialog(): Promise<void>
  /** Ends every engine, the tasks' too; later ones can start again. */
  endAll(): Promise<void>
}

export interface EnginePoolOptions {
  env: Readonly<Record<string, string | undefined>>
  /** The platform's cache folder, which holds the profile of the dialog engine. */
  cache: string
  packaged: boolean
  /** Asked when the main window or a task's profile opens, never before. */
  root(): string
  /** Whether no other process can be using the root. */
  holdsRoot(): boolean
  /** Whether the engines write crash dumps into the root. */
  dumps(): boolean
  colorScheme(): string
  scheme: AppScheme
}

/** What the pool does not add itself. */
type ChosenOptions = Omit<EngineOptions, 'program' | 'env' | 'signal' | 'colorScheme'>

/** An engine that closes every page we did not open, and loads no document that no navigation rule allowed. */
export interface GuardedEngine {
  engine: Engine
  pages: PageRegistry
  /** The target id of the page that the engine started with. */
  initialTargetId: string
  internalPages: InternalPages
}

/**
 * Our own pages need no network, so their engines get a proxy at a port where nothing can listen. That also stops
 * Chromium's own calls to its services. Loopback addresses bypass the proxy, so a development server still works.
 *
 * WebRTC heeds neither the proxy nor the content policy, and looks names up besides, which can carry data away.
 */
const OFFLINE = [
  '--proxy-server=127.0.0.1:0',
  '--webrtc-ip-handling-policy=disable_non_proxied_udp',
  '--host-resolver-rules=MAP * ~NOTFOUND, EXCLUDE localhost, EXCLUDE 127.0.0.1, EXCLUDE [::1]',
]

/** In bytes. Without a limit the engine takes a part of whatever disk there is, for each task. */
const TASK_CACHE_LIMIT = '--disk-cache-size=100000000'

/** The flag for a blank page in a bare window. With "about:blank" the engine would open a full browser window. */
export function blankWindow(colorScheme: string, background = 'canvas'): string {
  const page = `<title>${BRAND.name}</title><meta name="color-scheme" content="${colorScheme}"><body style="background:${background}">`
  return `--app=data:text/html,${encodeURIComponent(page)}`
}

/**
 * Starts and ends the Chromium processes ("engines"). There is one for the main window, one for each task that browses,
 * and, for dialogs that must show while no main window exists, a temporary one.
 */
export class EnginePool implements Engines {
  version = ''
  readonly #options: EnginePoolOptions
  /** True in the test mode without windows. */
  readonly #hidden: boolean
  readonly #started = new Set<Promise<Engine>>()
  /** All later engines are the same Chromium, for they may run on the same profiles. */
  program: string | undefined
  #starts = new AbortController()
  #main: GuardedEngine | null = null
  #dialogs: Promise<GuardedEngine> | null = null

  constructor(options: EnginePoolOptions) {
    this.#options = options
    this.#hidden = options.env.ORVO_E2E_WINDOW_MODE === 'hidden'
  }

  get running(): boolean {
    return this.#liveMain !== null || this.#dialogs !== null
  }

  get colorScheme(): string {
    return this.#options.colorScheme()
  }

  get #liveMain(): GuardedEngine | null {
    return this.#main?.engine.ending ? null : this.#main
  }

  /** Starts the main window's engine, which from then on also shows the dialogs. */
  async startMain(flags: readonly string[]): Promise<GuardedEngine> {
    // Two engines cannot share the profile, nor the port that tests use.
    await this.#main?.engine.end()
    await this.#dialogs?.then(({ engine }) => engine.end(), ignoreFailedStart)
    const profile = join(this.#options.root(), 'Partitions/orvo-app')
    this.#prepare(profile, NO_PRECONNECTS)
    const main = await this.#start({
      profile,
      hidden: this.#hidden,
      flags: [...flags, ...OFFLINE, ...this.#debugFlags()],
      scheme: this.#options.scheme,
      dumps: this.#dumps(),
    })
    this.#main = main
    main.engine.closed.then(() => {
      if (this.#main === main) this.#main = null
    })
    return main
  }

  /** Starts the headless engine of a task's profile. */
  async startTask(profile: string): Promise<GuardedEngine> {
    this.#prepare(profile, WEB_SCHEMES_ONLY)
    return this.#start({
      profile,
      hidden: true,
      flags: ['about:blank', TASK_CACHE_LIMIT],
      dumps: this.#dumps(),
      emptyCache: true,
    })
  }

  async openInternalPage(options: InternalPageOptions): Promise<InternalPage> {
    if (options.window && this.#hidden && this.#debugFlags().length === 0) {
      throw fault('NO_DISPLAY', 'There is no display to open a window on.')
    }
    const { internalPages } = this.#liveMain ?? (await this.#dialogEngine(options.window))
    return internalPages.open(options)
  }

  async reopenLoneDialog(): Promise<void> {
    const dialogs = await this.#dialogs?.catch(ignoreFailedStart)
    await dialogs?.internalPages.raiseOrReopen(() => true)
  }

  async endAll(): Promise<void> {
    this.#starts.abort()
    this.#starts = new AbortController()
    await Promise.all([...this.#started].map(start => start.then(engine => engine.end(), ignoreFailedStart)))
  }

  #prepare(profile: string, preferences: object): void {
    makeProfileFolder(profile, preferences)
    if (this.#options.holdsRoot()) removeStaleLock(profile)
  }

  #dialogEngine(size: InternalPageOptions['window']): Promise<GuardedEngine> {
    if (this.#dialogs) return this.#dialogs
    const profile = dialogProfile(this.#options.cache)
    const flags = [
      blankWindow(this.colorScheme),
      ...OFFLINE,
      // Without this the engine exits when the person closes a dialog, just as the next one is being opened in it.
      '--keep-alive-for-test',
      ...this.#debugFlags(),
      ...(size ? [`--window-size=${size.width},${size.height}`] : []),
    ]
    // Crash dumps stay in its own profile: the dialog may be reporting that the data folder cannot be written to.
    const starting = this.#start({ profile, hidden: this.#hidden, flags }).then(dialogs => {
      dialogs.internalPages.useFirstWindow(dialogs.initialTargetId)
      dialogs.engine.ended.then(() => rmSync(profile, { recursive: true, force: true }))
      return dialogs
    })
    const forget = () => {
      if (this.#dialogs === starting) this.#dialogs = null
    }
    starting.then(({ engine }) => engine.closed.then(forget), forget)
    this.#dialogs = starting
    return starting
  }

  async #start({ scheme, ...options }: ChosenOptions & { scheme?: AppScheme }): Promise<GuardedEngine> {
    const starting = this.#startFirstThatWorks(options)
    this.#started.add(starting)
    const forget = () => this.#started.delete(starting)
    starting.then(engine => engine.ended.then(forget), forget)
    const engine = await starting
    this.version = engine.version
    return guard(engine, scheme)
  }

  /** A browser may be there and still not start, as one that macOS calls damaged: then the next one gets its turn. */
  async #startFirstThatWorks(options: ChosenOptions): Promise<Engine> {
    const { env } = this.#options
    const { signal } = this.#starts
    const { colorScheme } = this
    const programs = this.program ? [this.program] : findEngines(env)
    for (const program of programs) {
      try {
        const engine = await startEngine({ ...options, program, env, signal, colorScheme })
        this.program = program
        return engine
      } catch (error) {
        const mayWorkInAnother = (error as PlatformError).code === 'NO_ENGINE' && !signal.aborted
        if (!mayWorkInAnother || program === programs.at(-1)) throw error
        log('warn', 'platform.engine_passed_over', { error })
      }
    }
    throw fault('NO_ENGINE', HOW_TO_GET_AN_ENGINE)
  }

  #dumps(): string | undefined {
    return this.#options.dumps() ? join(this.#options.root(), 'Crashpad') : undefined
  }

  #debugFlags(): string[] {
    const port = this.#options.env.ORVO_E2E_DEBUG_PORT
    return port && !this.#options.packaged ? [`--remote-debugging-port=${Number(port)}`] : []
  }
}

async function guard(engine: Engine, scheme: AppScheme | undefined): Promise<GuardedEngine> {
  const internalPages = createInternalPages(engine)
  const pages = new PageRegistry(engine, internalPages)
  const gateOf = (frameId: string) => pages.ownerOf(frameId)
  const [initialTargetId] = await Promise.all([
    pages.initialTargetId,
    interceptRequests(engine, internalPages, gateOf, scheme),
    engine.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
    // Denies every permission to every origin. The exceptions are granted later, origin by origin.
    engine.send('Browser.grantPermissions', { permissions: [] }),
    engine.send('Target.setDiscoverTargets', { discover: true }),
  ])
  return { engine, pages, initialTargetId, internalPages }
}

/** Whoever started the engine has received the error already. */
const ignoreFailedStart = () => {}

/**
 * The dialog engine's profile folder: one for each process, since two may show dialogs at once. Folders that killed
 * processes left behind are removed.
 */
function dialogProfile(cache: string): string {
  mkdirSync(cache, { recursive: true, mode: 0o700 })
  for (const name of readdirSync(cache)) {
    const owner = /^dialogs-(\d+)$/.exec(name)?.[1]
    if (owner && !isRunning(Number(owner))) rmSync(join(cache, name), { recursive: true, force: true })
  }
  return join(cache, `dialogs-${process.pid}`)
}
