import { setTimeout as sleep } from 'node:timers/promises'
import { within } from '../../../node/within.ts'
import type { PageEvents } from '../../contract.ts'
import type { Emitter } from '../../emitter.ts'
import { fault } from '../../fault.ts'
import type { CdpSession } from '../cdp/cdp-connection.ts'
import { toEngineUrl, toPublicUrl } from '../network/app-scheme.ts'
import { netError, netErrorOf } from '../network/net-errors.ts'
import { isHttp, type NavigationGate } from '../network/request-interception.ts'
import { interruptIfStuck } from './page-operations.ts'

const STOP_TIMEOUT_MS = 5000
const STOP_RETRY_MS = 20

type Failure = Parameters<NavigationGate['documentFailed']>[0]

export interface NavigationOptions {
  session: CdpSession
  /** The page's top frame. */
  frameId: string
  events: Emitter<PageEvents>
  /** Whether the page shows the open web, and not the interface. */
  embedded: boolean
  /** A new document shows. */
  arrived(): void
  loaded(): void
}

/**
 * The navigation state of one page, and the events that report it. DevTools has no single source for these: a
 * navigation starts when request interception lets its document pass, commits at `Page.frameNavigated` and ends at
 * `Page.frameStoppedLoading`. This class turns them into `navigating`, `loading`, `arrived` and `load-failed`.
 */
export class Navigation {
  /** As the page's callers know it; "" before the first document. */
  url = ''
  isLoading = false
  canGoBack = false
  canGoForward = false
  /** Whether the document answers a form that was posted. */
  answersPost = false
  /** Whether the engine is about to leave the document. */
  leaving = false

  readonly #options: NavigationOptions
  /** The address that we asked for ourselves, which needs no permission from the navigation rule. */
  #requested: string | null = null
  /** Counts the `navigating` events, to notice a new navigation across an await. */
  #started = 0
  /** Counts the navigations of our own, so that a `stop` leaves alone those that were asked for after it. */
  #asked = 0
  /** How the next document is asked for. */
  #method = 'GET'
  /** Whether the last navigation has neither committed nor stopped. */
  #uncommitted = false
  /** Whether the engine has still to report a stop. */
  #willStop = false
  /** Settles once the last move within the document has been reported, which waits for the history. */
  #lastMove = Promise.resolve()
  /** The callers of `load` that wait for it to end. */
  readonly #waiting = new Set<(error?: Error) => void>()

  constructor(parts: NavigationOptions) {
    this.#options = parts
    const { session, frameId: top } = parts
    const leave = ({ frameId }: { frameId: string }) => {
      if (frameId === top) this.leaving = true
    }
    session.on('Page.frameRequestedNavigation', request => {
      // A download or a new window leaves the document in place, and no stop is ever reported for it.
      if (request.disposition === 'currentTab') leave(request)
    })
    session.on('Page.frameStartedNavigating', leave)
    session.on('Page.frameNavigated', ({ frame }) => {
      // On an error page the frame has an address of its own.
      const url = (frame.unreachableUrl ?? frame.url) + (frame.urlFragment ?? '')
      if (frame.id === top) this.#arrive(url)
    })
    session.on('Page.navigatedWithinDocument', ({ frameId, url, navigationType }) => {
      if (frameId !== top) return
      // From then on the engine asks for the address alone: many sites do this lest a reload sends a form again.
      if (navigationType === 'historyApi') this.answersPost = false
      this.#lastMove = this.#moveWithin(url)
    })
    session.on('Page.frameStartedLoading', ({ frameId }) => {
      if (frameId === top) this.#willStop = true
    })
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId === top) void this.#stopped()
    })
    session.on('Page.downloadWillBegin', ({ frameId }) => {
      // Of a link with the attribute "download" the engine reports neither a start nor a stop.
      if (frameId === top && !this.#willStop) void this.#stopped()
    })
  }

  /** Settles when the load has ended. */
  async load(url: string): Promise<void> {
    await this.#makeWay()
    const address = toEngineUrl(url)
    this.#requested = requestFor(address)
    const { session } = this.#options
    const { errorText, loaderId, isDownload } = await session.send('Page.navigate', { url: address })
    if (errorText) {
      this.#requested = null
      if (isDownload) throw fault('DOWNLOAD', 'The address is a download, which is refused.')
      throw fault('FAILED', `The page did not load: ${netError(errorText).name}.`)
    }
    // Without one the address differed only in its fragment.
    if (loaderId) await this.#loadEnded()
  }

  async reload(): Promise<void> {
    if (this.url === '') {
      // There is nothing to load again, but the caller may be waiting for a load to end.
      this.#setLoading()
      return this.end()
    }
    await this.#makeWay()
    this.#requested = requestFor(toEngineUrl(this.url))
    await this.#options.session.send('Page.reload')
  }

  async step(by: 1 | -1): Promise<void> {
    const { session } = this.#options
    await this.#makeWay()
    const { currentIndex, entries } = await session.send('Page.getNavigationHistory')
    const entry = entries[currentIndex + by]
    if (!entry || isBlank(entry.url)) return
    this.#requested = requestFor(entry.url)
    await session.send('Page.navigateToHistoryEntry', { entryId: entry.id })
  }

  /**
   * One request to stop is not enough: it misses a navigation that the page has asked for but the engine has not
   * begun, and is refused while one commits. So it is repeated until the engine reports the end.
   */
  async stop(): Promise<void> {
    const deadline = performance.now() + STOP_TIMEOUT_MS
    const asked = this.#asked
    while ((this.leaving || this.isLoading) && asked === this.#asked && performance.now() < deadline) {
      await Promise.allSettled([this.#options.session.send('Page.stopLoading')])
      await sleep(STOP_RETRY_MS)
    }
    await within(STOP_TIMEOUT_MS, this.#lastMove)
  }

  /** For "Leave this site?" and "Stay", which the engine does not report. An earlier navigation goes on. */
  stay(): void {
    this.leaving = this.#uncommitted
  }

  /** Whether this is the document that we asked for ourselves. */
  isRequested(url: string): boolean {
    return url === this.#requested
  }

  /**
   * Raises `navigating`. Call it only once the rule has allowed the navigation: listeners discard the document's state.
   */
  announce(method = this.#method): void {
    this.#method = method
    // A redirect is no second navigation.
    if (this.#uncommitted) return
    this.#uncommitted = true
    this.#started++
    this.#options.events.raise('navigating', { sameDocument: false })
    this.#setLoading()
  }

  failed({ url, frameId, reason }: Failure): void {
    const { session, events, frameId: top } = this.#options
    const document = { url: toPublicUrl(url), top: frameId === top }
    // For an out-of-process frame this session would get no more exact error than the interception's.
    if (reason !== 'Failed' || !document.top) {
      events.raise('load-failed', { ...netErrorOf(reason), ...document })
      return
    }
    // Interception reports every rare error, a bad certificate for example, as "Failed". The exact name needs the
    // Network domain, which is costly, so that is enabled only until this request has failed. The commands are not
    // awaited: the engine answers them only after the paused request has ended.
    const unsubscribe = session.on('Network.loadingFailed', ({ type, errorText }) => {
      if (type !== 'Document') return
      unsubscribe()
      session.send('Network.disable').catch(ignoreGone)
      events.raise('load-failed', { ...netError(errorText), ...document })
    })
    session.send('Network.enable', {}).catch(ignoreGone)
  }

  /** Ends what is loading, with an error when it cannot go on. */
  end(error?: Error): void {
    if (this.isLoading) {
      this.isLoading = false
      this.#options.events.raise('loading', { on: false })
    }
    for (const settle of this.#waiting) settle(error)
    this.#waiting.clear()
  }

  /** Clears the way for a navigation of ours: a site's pending navigation or endless loop would hold it up. */
  async #makeWay(): Promise<void> {
    this.#asked++
    const { session, embedded, events } = this.#options
    if (!embedded || (this.url === '' && !this.#uncommitted)) return
    if (this.#uncommitted) {
      // While a navigation is pending, the engine holds back all commands for the page.
      // It refuses to stop one that is already committing, which is out of the way by the next answer.
      const stopped = await session.send('Page.stopLoading').then(
        () => true,
        () => false,
      )
      if (stopped) this.#uncommitted = false
    }
    let unsubscribe = () => {}
    const gone = new Promise<void>(resolve => {
      unsubscribe = events.once('gone', () => resolve())
    })
    await interruptIfStuck(session, gone).finally(unsubscribe)
  }

  #setLoading(): void {
    if (this.isLoading) return
    this.isLoading = true
    this.#options.events.raise('loading', { on: true })
  }

  #loadEnded(): Promise<void> {
    return new Promise((resolve, reject) => {
      this.#waiting.add(error => (error ? reject(error) : resolve()))
    })
  }

  #arrive(url: string): void {
    if (isBlank(url) && this.url === '') return
    // A document that made no request was not announced by the interception.
    this.announce()
    this.#uncommitted = false
    this.leaving = false
    this.#requested = null
    this.answersPost = this.#method === 'POST'
    this.#method = 'GET'
    this.url = isBlank(url) ? '' : toPublicUrl(url)
    this.#options.arrived()
  }

  async #moveWithin(url: string): Promise<void> {
    this.url = toPublicUrl(url)
    this.#requested = null
    await this.#readHistory()
    this.#options.events.raise('navigating', { sameDocument: true })
  }

  async #stopped(): Promise<void> {
    this.#willStop = false
    this.leaving = false
    this.#uncommitted = false
    // The engine also reports a stop for a refused navigation, which was never announced.
    if (!this.isLoading) return
    const started = this.#started
    await this.#readHistory()
    if (started !== this.#started) return
    this.end()
    this.#options.loaded()
  }

  async #readHistory(): Promise<void> {
    const { session, embedded } = this.#options
    const history = await session.send('Page.getNavigationHistory').catch(ignoreGone)
    if (!history) return
    const { entries, currentIndex } = history
    const leadsSomewhere = (index: number) => !isBlank(entries[index]?.url ?? '')
    this.canGoBack = leadsSomewhere(currentIndex - 1)
    this.canGoForward = leadsSomewhere(currentIndex + 1)
    // `history.back()` and the mouse's back button could still reach the blank entry. The engine can only drop all
    // entries but the current one, so a view does that only when no other would be lost.
    const blankBehind = currentIndex > 0 && !leadsSomewhere(0)
    if (blankBehind && (!embedded || entries.length === 2) && !this.#uncommitted) {
      this.canGoBack = this.canGoForward = false
      await session.send('Page.resetNavigationHistory').catch(ignoreGone)
    }
  }
}

/** Every page starts with a blank document of the engine's making, which our callers never get to see. */
const isBlank = (url: string) => !isHttp(url)

/** An address in the form that request interception reports: normalised, without its fragment. */
const requestFor = (url: string) => (URL.canParse(url) ? new URL(url).href : url).replace(/#.*/, '')

/** These commands fail only when the page has closed. */
const ignoreGone = () => undefined
