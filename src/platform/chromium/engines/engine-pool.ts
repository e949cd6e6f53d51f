import { mkdirSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { isRunning } from '../../../node/process-groups.ts'
import { BRAND } from '../../../shared/brand.ts'
import { fault } from '../../fault.ts'
import { type OwnPage, type OwnPageOptions, type OwnPages, ownPages } from '../dialogs/internal-pages.ts'
import type { AppScheme } from '../network/app-scheme.ts'
import { controlTraffic } from '../network/request-interception.ts'
import { type Engine, type EngineOptions, startEngine } from './engine.ts'
import { PageRoll } from './page-registry.ts'
import { makeProfileFolder } from './profile-folder.ts'

/** Every engine of the application, as the layer's own pages use them. */
export interface Engines {
  /** "" until an engine has run. */
  readonly version: string
  /** Whether an engine runs that `openOwn` would use without starting one. */
  readonly running: boolean
  /**
   * Opens a page in the main window's engine, or, while there is none, in a throw-away engine that is started for it.
   * Fails with NO_ENGINE, or with NO_DISPLAY when a window was wished and nobody could see it.
   */
  openOwn(options: OwnPageOptions): Promise<OwnPage>
  /** Ends every engine, the tasks' too; later ones can start again. */
  endAll(): Promise<void>
}

export interface EnginesOptions {
  env: Readonly<Record<string, string | undefined>>
  /** The layer's own cache folder, for the profile of the boxes' engine. */
  cache: string
  packaged: boolean
  /** Asked when the main window or a task's profile opens, never before. */
  root(): string
  /** Whether the engines write crash dumps into the root. */
  dumps(): boolean
  scheme: AppScheme
}

/** An engine in which no page lives that the layer did not make, and no document loads that nobody allowed. */
export interface GuardedEngine {
  engine: Engine
  pages: PageRoll
  /** The page that it started with. */
  first: string
  own: OwnPages
}

/** A blank page in a window of its own. An address of "about:blank" would give a whole browser window. */
export function blankWindow(background = 'canvas'): string {
  const page = `<title>${BRAND.name}</title><meta name="color-scheme" content="light dark"><body style="background:${background}">`
  return `--app=data:text/html,${encodeURIComponent(page)}`
}

export class AllEngines implements Engines {
  version = ''
  readonly #options: EnginesOptions
  /** True in the test mode without windows. */
  readonly #hidden: boolean
  readonly #started = new Set<Promise<Engine>>()
  #starts = new AbortController()
  #main: GuardedEngine | null = null
  #boxes: Promise<GuardedEngine> | null = null

  constructor(options: EnginesOptions) {
    this.#options = options
    this.#hidden = options.env.ORVO_E2E_WINDOW_MODE === 'hidden'
  }

  get running(): boolean {
    return this.#living !== null || this.#boxes !== null
  }

  get #living(): GuardedEngine | null {
    return this.#main?.engine.ending ? null : this.#main
  }

  /** Starts the main window's engine; the boxes' own engine ends for it. */
  async startMain(flags: readonly string[]): Promise<GuardedEngine> {
    // Two engines cannot share the profile, nor the port that tests use.
    await this.#main?.engine.end()
    await this.#boxes?.then(({ engine }) => engine.end(), ignoreFailedStart)
    const profile = join(this.#options.root(), 'Partitions/orvo-app')
    makeProfileFolder(profile)
    const main = await this.#start({
      profile,
      hidden: this.#hidden,
      flags: [...flags, ...this.#debugFlags()],
      scheme: this.#options.scheme,
      dumps: this.#dumps(),
    })
    this.#main = main
    main.engine.closed.then(() => {
      if (this.#main === main) this.#main = null
    })
    return main
  }

  /** Starts the engine of a task's profile, which nobody sees. */
  async startTask(profile: string): Promise<GuardedEngine> {
    makeProfileFolder(profile)
    return this.#start({ profile, hidden: true, flags: ['about:blank'], dumps: this.#dumps() })
  }

  async openOwn(options: OwnPageOptions): Promise<OwnPage> {
    if (options.window && this.#hidden && this.#debugFlags().length === 0) {
      throw fault('NO_DISPLAY', 'There is no display to open a window on.')
    }
    const { own } = this.#living ?? (await this.#boxEngine(options.window))
    return own.open(options)
  }

  async endAll(): Promise<void> {
    this.#starts.abort()
    this.#starts = new AbortController()
    await Promise.all([...this.#started].map(start => start.then(engine => engine.end(), ignoreFailedStart)))
  }

  #boxEngine(size: OwnPageOptions['window']): Promise<GuardedEngine> {
    if (this.#boxes) return this.#boxes
    const profile = boxProfile(this.#options.cache)
    const flags = [
      blankWindow(),
      // The person may close its last window, and the next box is wished at once.
      '--keep-alive-for-test',
      ...this.#debugFlags(),
      ...(size ? [`--window-size=${size.width},${size.height}`] : []),
    ]
    // Its dumps stay in its own profile: a box may be about a root that nothing may be written to.
    const starting = this.#start({ profile, hidden: this.#hidden, flags }).then(boxes => {
      boxes.own.lend(boxes.first)
      boxes.engine.ended.then(() => rmSync(profile, { recursive: true, force: true }))
      return boxes
    })
    const forget = () => {
      if (this.#boxes === starting) this.#boxes = null
    }
    starting.then(({ engine }) => engine.closed.then(forget), forget)
    this.#boxes = starting
    return starting
  }

  async #start({
    scheme,
    ...options
  }: Omit<EngineOptions, 'env' | 'givenUp'> & { scheme?: AppScheme }): Promise<GuardedEngine> {
    const starting = startEngine({ ...options, env: this.#options.env, givenUp: this.#starts.signal })
    this.#started.add(starting)
    const forget = () => this.#started.delete(starting)
    starting.then(engine => engine.ended.then(forget), forget)
    const engine = await starting
    this.version = engine.version
    return guard(engine, scheme)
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
  const own = ownPages(engine)
  const pages = new PageRoll(engine, own)
  const gateOf = (frameId: string) => pages.ownerOf(frameId)
  const [first] = await Promise.all([
    pages.first,
    controlTraffic(engine, own, gateOf, scheme),
    engine.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
    // Who may have more is told to the engine later, origin by origin.
    engine.send('Browser.grantPermissions', { permissions: [] }),
    engine.send('Target.setDiscoverTargets', { discover: true }),
  ])
  return { engine, pages, first, own }
}

/** Its starter has been told. */
const ignoreFailedStart = () => {}

/** One for each process, since two may show boxes at once; what a killed process left is removed. */
function boxProfile(cache: string): string {
  mkdirSync(cache, { recursive: true, mode: 0o700 })
  for (const name of readdirSync(cache)) {
    const owner = /^boxes-(\d+)$/.exec(name)?.[1]
    if (owner && !isRunning(Number(owner))) rmSync(join(cache, name), { recursive: true, force: true })
  }
  return join(cache, `boxes-${process.pid}`)
}
