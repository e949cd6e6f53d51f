import type { PageEvents } from '../../contract.ts'
import type { Emitter } from '../../emitter.ts'
import { fault } from '../../fault.ts'
import type { Session } from '../cdp/cdp-connection.ts'
import { forEngine, forOthers } from '../network/app-scheme.ts'
import { netError, netErrorOf } from '../network/net-errors.ts'
import type { DocumentGate } from '../network/request-interception.ts'

type Failure = Parameters<DocumentGate['documentFailed']>[0]

export interface NavigationParts {
  session: Session
  /** The page's top frame. */
  frameId: string
  events: Emitter<PageEvents>
  /** A new document shows. */
  arrived(): void
  loaded(): void
}

/** Where a page is, where it goes, and what its listeners hear of that. */
export class Navigation {
  /** As the page's callers know it; "" before the first document. */
  url = ''
  isLoading = false
  canGoBack = false
  canGoForward = false
  /** Whether the engine is about to leave the document. */
  leaving = false

  readonly #parts: NavigationParts
  /** The address that we load ourselves. */
  #wish: string | null = null
  /** Counts the navigations that listeners were told of. */
  #announcements = 0
  /** Whether the last of them has neither arrived nor stopped. */
  #underWay = false
  #hasLoaded = false
  /** Those who wait for a load to end. */
  readonly #waiting = new Set<(error?: Error) => void>()

  constructor(parts: NavigationParts) {
    this.#parts = parts
    const { session, frameId: top } = parts
    const leave = ({ frameId }: { frameId: string }) => {
      if (frameId === top) this.leaving = true
    }
    session.on('Page.frameRequestedNavigation', leave)
    session.on('Page.frameStartedNavigating', leave)
    session.on('Page.frameNavigated', ({ frame }) => {
      // On an error page the frame has an address of its own.
      const url = (frame.unreachableUrl ?? frame.url) + (frame.urlFragment ?? '')
      if (frame.id === top) this.#arrive(url)
    })
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === top) void this.#moveWithin(url)
    })
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId === top) void this.#stopped()
    })
  }

  /** Settles when the load has ended. */
  async load(url: string): Promise<void> {
    const address = forEngine(url)
    this.#wish = requestFor(address)
    const { errorText, loaderId } = await this.#parts.session.send('Page.navigate', { url: address })
    if (errorText) {
      this.#wish = null
      throw fault('FAILED', `The page did not load: ${netError(errorText).name}.`)
    }
    // Without one the address differed only in its fragment.
    if (loaderId) await this.#end()
  }

  async reload(): Promise<void> {
    this.#wish = requestFor(forEngine(this.url))
    await this.#parts.session.send('Page.reload')
  }

  async step(by: 1 | -1): Promise<void> {
    const { session } = this.#parts
    const { currentIndex, entries } = await session.send('Page.getNavigationHistory')
    const entry = entries[currentIndex + by]
    if (!entry) return
    this.#wish = requestFor(entry.url)
    await session.send('Page.navigateToHistoryEntry', { entryId: entry.id })
  }

  /** Whether this is the document that we asked for ourselves. */
  isWished(url: string): boolean {
    return url === this.#wish
  }

  /** Comes only when the rule has let the navigation pass: listeners then give up what the document has asked. */
  announce(): void {
    // A redirect is no second navigation.
    if (this.#underWay) return
    this.#underWay = true
    this.#announcements++
    this.#parts.events.raise('navigating', { sameDocument: false })
    if (this.isLoading) return
    this.isLoading = true
    this.#parts.events.raise('loading', { on: true })
  }

  failed({ url, frameId, reason }: Failure): void {
    const { session, events, frameId: top } = this.#parts
    const document = { url: forOthers(url), top: frameId === top }
    // Of a frame in another process this session hears nothing more exact.
    if (reason !== 'Failed' || !document.top) {
      events.raise('load-failed', { ...netErrorOf(reason), ...document })
      return
    }
    // The interception has one word for everything rare, a bad certificate for example. The exact one costs the
    // engine's whole report of the network, so that runs only for this moment. Nobody waits for the answers here:
    // they come only once the request has ended.
    const forget = session.on('Network.loadingFailed', ({ type, errorText }) => {
      if (type !== 'Document') return
      forget()
      session.send('Network.disable').catch(ignoreGone)
      events.raise('load-failed', { ...netError(errorText), ...document })
    })
    session.send('Network.enable', {}).catch(ignoreGone)
  }

  /** Ends what is loading, with an error when it cannot go on. */
  end(error?: Error): void {
    if (this.isLoading) {
      this.isLoading = false
      this.#parts.events.raise('loading', { on: false })
    }
    for (const settle of this.#waiting) settle(error)
    this.#waiting.clear()
  }

  #end(): Promise<void> {
    return new Promise((resolve, reject) => {
      this.#waiting.add(error => (error ? reject(error) : resolve()))
    })
  }

  #arrive(url: string): void {
    // What needs no network has passed no gate.
    this.announce()
    this.#underWay = false
    this.leaving = false
    this.#wish = null
    this.url = forOthers(url)
    this.#parts.arrived()
  }

  async #moveWithin(url: string): Promise<void> {
    this.url = forOthers(url)
    this.#wish = null
    await this.#learnHistory()
    this.#parts.events.raise('navigating', { sameDocument: true })
  }

  async #stopped(): Promise<void> {
    this.leaving = false
    this.#underWay = false
    // A refused navigation stops too, though nobody heard of it.
    if (!this.isLoading) return
    const announcements = this.#announcements
    if (!this.#hasLoaded) {
      // Else there is a way back to the blank page that the engine started with. Before a load has ended, the engine
      // may still take that one for the current.
      this.#hasLoaded = true
      await this.#parts.session.send('Page.resetNavigationHistory').catch(ignoreGone)
    }
    await this.#learnHistory()
    if (announcements !== this.#announcements) return
    this.end()
    this.#parts.loaded()
  }

  async #learnHistory(): Promise<void> {
    const history = await this.#parts.session.send('Page.getNavigationHistory').catch(ignoreGone)
    if (!history) return
    this.canGoBack = history.currentIndex > 0
    this.canGoForward = history.currentIndex < history.entries.length - 1
  }
}

/** An address as the interception will name it. */
const requestFor = (url: string) => (URL.canParse(url) ? new URL(url).href : url).replace(/#.*/, '')

/** A page that has gone needs nothing more. */
const ignoreGone = () => undefined
