import type { Offer, UpdateClient } from '../../platform/contract.ts'
import type { UpdatePhase, UpdateState } from '../../shared/application.ts'
import { FEED_BASE_URL } from '../../shared/brand.ts'
import type { ReleaseChannel } from '../../shared/settings/settings.ts'
import { createLogger } from '../log/index.ts'
import { feedChannel } from '../paths/index.ts'
import {
  errorDetail,
  INERT_DETAIL,
  INSTALL_STALLED_DETAIL,
  RECHECK_FAILED_DETAIL,
  UNVERIFIABLE_DETAIL,
} from './update-sentences.ts'

const LAUNCH_CHECK_DELAY_MS = 15_000
const ERROR_DECAY_MS = 5 * 60_000
const BUSY_RECHECK_MS = 5000
const INSTALL_WATCHDOG_MS = 45_000

/** Whether a restart would cut work short, and which. */
export interface BusyVerdict {
  busy: boolean
  reason: string | null
}

export interface UpdaterOptions {
  loadPort: () => Promise<UpdateClient>
  isPackaged: boolean
  /** The address of another feed; only an unpackaged build follows it. */
  feedOverride: string | null
  settings: () => { channel: ReleaseChannel; autoCheck: boolean }
  busy: () => BusyVerdict
}

const log = createLogger('updater')

/** Keeps the application up to date, and restarts it for that only when the person asks and nothing is running. */
export class UpdaterService {
  readonly #options: UpdaterOptions
  readonly #feedOverride: string | null
  /** Without a feed of its own an unpackaged build has nothing to update. */
  readonly #inert: boolean
  readonly #listeners = new Set<(state: UpdateState) => void>()
  #state: UpdateState
  #started = false
  #disposed = false
  #installing = false
  #onInstallIntent: ((installing: boolean) => void) | undefined

  #loading: Promise<UpdateClient | null> | undefined
  #unsubscribe: (() => void)[] = []
  /** What the client was last told to read. Each change makes a new record, so that late answers are recognised. */
  #feed: { url: string } | undefined

  /** The version that a restart would install. Later checks and errors leave it alone. */
  #staged: string | null = null
  /** Versions whose last offer had no checksum. */
  readonly #unverifiable = new Set<string>()

  #launchCheck: NodeJS.Timeout | undefined
  #errorDecay: NodeJS.Timeout | undefined
  #busyRecheck: NodeJS.Timeout | undefined
  #installWatchdog: NodeJS.Timeout | undefined

  constructor(options: UpdaterOptions) {
    this.#options = options
    this.#feedOverride = options.isPackaged ? null : options.feedOverride
    this.#inert = !options.isPackaged && this.#feedOverride === null
    this.#state = this.#inert ? { phase: 'idle', detail: INERT_DETAIL } : { phase: 'idle' }
  }

  /** Looks for an update once, a little later. */
  start(): void {
    if (this.#started || this.#disposed) return
    this.#started = true
    if (this.#inert || !this.#options.settings().autoCheck) return
    this.#launchCheck = setTimeout(() => void this.check(), LAUNCH_CHECK_DELAY_MS).unref()
  }

  /** Final: a stopped service cannot be started again. */
  stop(): void {
    this.#disposed = true
    for (const timer of [this.#launchCheck, this.#errorDecay, this.#busyRecheck, this.#installWatchdog])
      clearTimeout(timer)
    for (const unsubscribe of this.#unsubscribe.splice(0)) unsubscribe()
  }

  state(): UpdateState {
    this.#refreshBusy()
    return this.#state
  }

  watch(listener: (state: UpdateState) => void): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  /** Whether the application is quitting for an update. */
  get isInstalling(): boolean {
    return this.#installing
  }

  /** Tells the one listener true before the application is quit for an update, false when that did not happen. */
  onInstallIntent(listener: (installing: boolean) => void): void {
    this.#onInstallIntent = listener
  }

  async check(): Promise<UpdateState> {
    if (this.#inert || this.#disposed || UNDER_WAY.has(this.#state.phase)) return this.#state
    const port = await this.#ensurePort()
    if (!port || !this.#applyFeed(port)) return this.#state
    this.#set({ phase: 'checking' })
    const feed = this.#feed
    try {
      const offer = await port.check()
      if (offer === null && feed === this.#feed && this.#state.phase === 'checking') {
        if (this.#staged) this.#restoreStaged(this.#staged)
        else this.#set({ phase: 'idle', detail: INERT_DETAIL })
      }
    } catch (error) {
      // An error of a feed that the person has since switched away from is dropped.
      if (feed === this.#feed) this.#fail(error)
    }
    return this.#state
  }

  /** Quits the application and installs what is staged, unless work is in flight. */
  async installNow(): Promise<UpdateState> {
    if (this.#refuseIfBusy()) return this.#state
    const port = await this.#ensurePort()
    // Work may have begun while the client was loading.
    if (!port || this.#refuseIfBusy()) return this.#state

    this.#installing = true
    this.#set({ phase: 'installing', version: this.#state.version })
    this.#onInstallIntent?.(true)
    this.#installWatchdog = setTimeout(() => {
      log.error('updater.install_stalled', undefined, { budgetMs: INSTALL_WATCHDOG_MS })
      this.#abortInstall()
    }, INSTALL_WATCHDOG_MS).unref()
    try {
      port.quitAndInstall()
    } catch (error) {
      log.error('updater.install_failed', error)
      this.#abortInstall()
    }
    return this.#state
  }

  /** The person wants the versions of another ring: what was fetched from the old one is dropped. */
  channelChanged(): void {
    if (this.#inert || this.#disposed) return
    this.#staged = null
    this.#set({ phase: 'idle' })
    void this.check()
  }

  #ensurePort(): Promise<UpdateClient | null> {
    this.#loading ??= this.#options.loadPort().then(
      port => {
        if (!this.#disposed) this.#bind(port)
        return port
      },
      error => {
        log.error('updater.unavailable', error)
        this.#loading = undefined
        this.#fail(error)
        return null
      },
    )
    return this.#loading.then(port => (this.#disposed ? null : port))
  }

  #bind(port: UpdateClient): void {
    this.#unsubscribe = [
      port.on('checking', () => this.#set({ phase: 'checking' })),
      port.on('available', offer => this.#onOffer(offer)),
      port.on('none', () => {
        if (this.#staged) this.#restoreStaged(this.#staged)
        else this.#set({ phase: 'not_available' })
      }),
      port.on('progress', () => {
        if (this.#state.phase === 'available') this.#set({ ...this.#state, phase: 'downloading' })
      }),
      port.on('downloaded', ({ version }) => {
        // Each later check reports the same download again, perhaps while it is being installed.
        if (this.#installing || this.#unverifiable.has(version)) return
        this.#staged = version
        this.#set({ phase: 'downloaded', version, busyReason: this.#options.busy().reason })
      }),
      port.on('error', error => this.#fail(error)),
    ]
  }

  #onOffer(offer: Offer): void {
    const { version } = offer
    if (!hasChecksum(offer)) {
      this.#unverifiable.add(version)
      log.error('updater.unverifiable', undefined, { version })
      this.#set({ phase: 'error', detail: UNVERIFIABLE_DETAIL })
      return
    }
    this.#unverifiable.delete(version)
    if (version === this.#staged) {
      this.#restoreStaged(version)
    } else {
      this.#staged = null
      this.#set({ phase: 'available', version })
    }
  }

  /** Returns whether the client now reads the feed of the person's ring. */
  #applyFeed(port: UpdateClient): boolean {
    const url = this.#feedOverride ?? `${FEED_BASE_URL}/${feedChannel(this.#options.settings().channel)}`
    if (url === this.#feed?.url) return true
    if (this.#options.isPackaged && !url.startsWith('https://')) {
      this.#fail(new Error(`refusing a plaintext update feed: ${url}`))
      return false
    }
    port.setFeed(url, { development: this.#feedOverride !== null })
    this.#feed = { url }
    log.info('updater.feed', { url })
    return true
  }

  /** Returns true when no install may begin: nothing is staged, or work is running, which the state then says. */
  #refuseIfBusy(): boolean {
    if (this.#disposed || !isWaiting(this.#state)) return true
    const { busy, reason } = this.#options.busy()
    if (busy) this.#set({ phase: 'blocked_by_work', version: this.#state.version, busyReason: reason })
    return busy
  }

  #abortInstall(): void {
    if (!this.#installing) return
    this.#installing = false
    clearTimeout(this.#installWatchdog)
    this.#onInstallIntent?.(false)
    if (this.#staged) this.#restoreStaged(this.#staged, INSTALL_STALLED_DETAIL)
    else this.#set({ phase: 'error', detail: INSTALL_STALLED_DETAIL })
  }

  #fail(error: unknown): void {
    if (this.#disposed) return
    log.error('updater.failed', error, { phase: this.#state.phase })
    if (this.#installing) this.#abortInstall()
    else if (this.#staged) this.#restoreStaged(this.#staged, RECHECK_FAILED_DETAIL)
    else this.#set({ phase: 'error', detail: errorDetail(error) })
  }

  #restoreStaged(version: string, detail?: string): void {
    const { busy, reason } = this.#options.busy()
    const phase = busy ? 'blocked_by_work' : 'downloaded'
    this.#set({ phase, version, ...(detail && { detail }), busyReason: reason })
  }

  /** Work that ended makes the restart possible again. */
  #refreshBusy(): void {
    if (this.#disposed || !isWaiting(this.#state)) return
    const { busy, reason } = this.#options.busy()
    this.#set({ ...this.#state, phase: busy ? this.#state.phase : 'downloaded', busyReason: reason })
  }

  #set(next: UpdateState): void {
    if (this.#disposed) return
    if (!sameState(next, this.#state)) {
      this.#state = next
      for (const listener of [...this.#listeners]) listener(next)
    }
    this.#arm()
  }

  /** Runs the timers that belong to the current phase, and no others. */
  #arm(): void {
    if (isWaiting(this.#state)) {
      this.#busyRecheck ??= setInterval(() => this.#refreshBusy(), BUSY_RECHECK_MS).unref()
    } else {
      clearInterval(this.#busyRecheck)
      this.#busyRecheck = undefined
    }
    if (this.#state.phase === 'error') {
      this.#errorDecay ??= setTimeout(() => this.#set({ phase: 'idle' }), ERROR_DECAY_MS).unref()
    } else {
      clearTimeout(this.#errorDecay)
      this.#errorDecay = undefined
    }
  }
}

/** While one of these stands, another check would only disturb. */
const UNDER_WAY: ReadonlySet<UpdatePhase> = new Set(['checking', 'available', 'downloading', 'installing'])

const isWaiting = ({ phase }: UpdateState): boolean => phase === 'downloaded' || phase === 'blocked_by_work'

const sameState = (a: UpdateState, b: UpdateState): boolean =>
  a.phase === b.phase &&
  a.version === b.version &&
  a.detail === b.detail &&
  (a.busyReason ?? null) === (b.busyReason ?? null)

function hasChecksum({ files, sha512 }: Offer): boolean {
  return files?.length ? files.every(file => Boolean(file.sha512)) : Boolean(sha512)
}
