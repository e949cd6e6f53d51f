import type { Modifier, Page, PageEvents, Profile, Sender } from '../contract.ts'
import { Emitter } from '../emitter.ts'
import { fault } from '../fault.ts'
import { log } from '../log.ts'
import type { Engine } from './engine.ts'
import { type Envelope, envelope, quoted } from './envelope.ts'
import { keyStroke } from './keys.ts'
import { KitLink, type KitParts } from './kit-link.ts'
import { netError, netErrorOf } from './net-errors.ts'
import type { Note } from './note.ts'
import { capture, runScript } from './page-acts.ts'
import type { Session } from './pipe.ts'
import { forEngine, forOthers } from './scheme.ts'
import { type DocumentGate, isWeb } from './traffic.ts'

type NavigationRule = Parameters<Page['setNavigationRule']>[0]
type NewWindowRule = Parameters<Page['setNewWindowRule']>[0]
type DocumentWish = Parameters<DocumentGate['mayLoad']>[0]
type Failure = Parameters<DocumentGate['documentFailed']>[0]

export interface PageParts extends Pick<KitParts, 'bridge' | 'versions' | 'developerTools'> {
  engine: Engine
  targetId: string
  profile: Profile
  /** Takes a message of the page; `reply` reaches the document that sent it, or nobody. */
  receive(
    sender: Sender,
    message: Extract<Envelope, { channel: string }>,
    reply: (text: string) => void,
  ): void
}

/** What a window hears of its page. */
export interface PageOwner {
  /** The person wishes to close the window; answers whether it may go. */
  mayClose(): boolean
  /** The first address has drawn something. */
  painted(): void
  loaded(): void
  noted(note: Note): void
  /** `lost` when the engine has ended unasked. */
  ended(lost: boolean): void
}

let lastId = 0

export class EnginePage extends Emitter<PageEvents> implements Page, DocumentGate {
  readonly id = ++lastId
  readonly profile: Profile
  readonly targetId: string
  /** Every frame that is known to belong to this page. */
  readonly frames: Set<string>
  url = ''
  title = ''
  isLoading = false
  canGoBack = false
  canGoForward = false
  destroyed = false
  /** The window whose page this is, if it has one of its own. */
  owner: PageOwner | undefined

  readonly #parts: PageParts
  readonly #session: Session
  readonly #kit: KitLink
  #navigationRule: NavigationRule = () => false
  #newWindowRule: NewWindowRule = () => {}
  /** The address that we load ourselves: nobody is asked about it. */
  #wish: string | null = null
  /** Counts the navigations that listeners were told of. */
  #navigations = 0
  /** Whether the last of them has neither arrived nor stopped. */
  #announced = false
  /** Whether any load has ended. */
  #settled = false
  /** Whether the engine is about to leave the document. */
  #leaving = false
  /** Those who wait for a load to end. */
  readonly #waiting = new Set<(error?: Error) => void>()
  #fixedTitle: string | null = null

  private constructor(parts: PageParts, session: Session) {
    super()
    this.#parts = parts
    this.#session = session
    this.profile = parts.profile
    this.targetId = parts.targetId
    this.frames = new Set([parts.targetId])
    this.#kit = new KitLink({
      ...parts,
      session,
      frameId: parts.targetId,
      noted: note => this.#noted(note),
      posted: (list, gone) => this.#received(list, gone),
    })
  }

  /** Takes hold of a page of the engine before that loads anything. */
  static async take(parts: PageParts): Promise<EnginePage> {
    const { engine, targetId } = parts
    const { sessionId } = await engine.send('Target.attachToTarget', { targetId, flatten: true })
    const session = engine.session(sessionId)
    const page = new EnginePage(parts, session)
    page.#follow()
    await page.#equip(session)
    return page
  }

  async load(url: string): Promise<void> {
    if (this.destroyed) throw closedFault()
    const address = forEngine(url)
    this.#wish = requestFor(address)
    const { errorText, loaderId } = await this.#session.send('Page.navigate', { url: address })
    if (errorText) {
      this.#wish = null
      throw fault('FAILED', `The page did not load: ${netError(errorText).name}.`)
    }
    // Without one the address differed only in its fragment.
    if (loaderId) await this.#loadEnd()
  }

  reload(): void {
    this.#wish = requestFor(forEngine(this.url))
    this.#tell(this.#session.send('Page.reload'))
  }

  goBack(): void {
    this.#tell(this.#travel(-1))
  }

  goForward(): void {
    this.#tell(this.#travel(1))
  }

  stop(): void {
    this.#tell(this.#session.send('Page.stopLoading'))
  }

  close(): void {
    this.#tell(this.#parts.engine.send('Target.closeTarget', { targetId: this.targetId }))
  }

  send(channel: string, payload: unknown): void {
    if (!this.destroyed) this.#kit.post(envelope(`"channel":${quoted(channel)}`, payload))
  }

  setNavigationRule(rule: NavigationRule): void {
    this.#navigationRule = rule
  }

  setNewWindowRule(rule: NewWindowRule): void {
    this.#newWindowRule = rule
  }

  run(script: string, options: Parameters<Page['run']>[1] = {}): Promise<unknown> {
    return runScript(this.#session, this.targetId, script, options)
  }

  async press(key: string, modifiers: Modifier[] = []): Promise<void> {
    const strokes = keyStroke(key, modifiers)
    await Promise.all(strokes.map(event => this.#session.send('Input.dispatchKeyEvent', event)))
  }

  capture(): ReturnType<Page['capture']> {
    return capture(this.#session)
  }

  find(text: string, options: Parameters<Page['find']>[1]): ReturnType<Page['find']> {
    return this.#kit.call('find', text, options) as ReturnType<Page['find']>
  }

  endFind(): void {
    this.#tell(this.#kit.call('endFind'))
  }

  mayLoad({ url, frameId, redirected }: DocumentWish): boolean {
    const top = frameId === this.targetId
    const ours = top && !redirected && url === this.#wish
    if (!ours && !this.#allows(url, top)) return false
    if (top) this.#announce()
    return true
  }

  documentFailed({ url, frameId, reason }: Failure): void {
    const failed = { url: forOthers(url), top: frameId === this.targetId }
    if (reason !== 'Failed') {
      this.raise('load-failed', { ...netErrorOf(reason), ...failed })
      return
    }
    // The interception has one word for everything rare, a bad certificate for example. The exact one costs the
    // engine's whole report of the network, so it runs only for this moment.
    const forget = this.#session.on('Network.loadingFailed', ({ type, errorText }) => {
      if (type !== 'Document') return
      forget()
      this.#tell(this.#session.send('Network.disable'))
      this.raise('load-failed', { ...netError(errorText), ...failed })
    })
    // Nobody may wait for its answer, which comes only once the request that failed has ended.
    this.#tell(this.#session.send('Network.enable', {}))
  }

  /** Holds the title against the page's own wishes. */
  fixTitle(title: string): void {
    this.#fixedTitle = title
    this.#tell(this.#kit.call('setTitle', title))
  }

  /** Settles once every frame that the page has by now is in the list. */
  async catchUp(): Promise<void> {
    // Its answer comes after the news of all frames.
    await this.#session.send('Page.getFrameTree').catch(() => {})
  }

  crashed(reason: string, exitCode: number): void {
    this.raise('gone', { reason, exitCode })
    this.#loadEnded(fault('FAILED', 'The page has crashed.'))
  }

  ended(lost: boolean): void {
    this.destroyed = true
    this.#loadEnded(closedFault())
    this.raise('destroyed', {})
    this.owner?.ended(lost)
  }

  #follow(): void {
    const session = this.#session
    const onTop =
      <N extends { frameId: string }>(follow: (notice: N) => void) =>
      (notice: N) => {
        if (notice.frameId === this.targetId) follow(notice)
      }
    const leaves = onTop(() => {
      this.#leaving = true
    })
    session.on('Page.frameRequestedNavigation', leaves)
    session.on('Page.frameStartedNavigating', leaves)
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id === this.targetId)
        this.#arrived((frame.unreachableUrl ?? frame.url) + (frame.urlFragment ?? ''))
    })
    session.on(
      'Page.navigatedWithinDocument',
      onTop(({ url }) => {
        this.url = forOthers(url)
        this.#wish = null
        void this.#learnHistory().then(() => this.raise('navigating', { sameDocument: true }))
      }),
    )
    session.on(
      'Page.frameStoppedLoading',
      onTop(() => void this.#stopped()),
    )
    session.on('Page.lifecycleEvent', ({ frameId, name }) => {
      if (frameId === this.targetId && name === 'firstContentfulPaint' && this.url) this.owner?.painted()
    })
    session.on('Page.javascriptDialogOpening', ({ type }) => this.#answerDialog(type))
  }

  /** Brings the kit into the page, or into a frame of it that runs in a process of its own. */
  async #equip(session: Session): Promise<void> {
    // The kit misses a click whose event the page has stopped. That window is closed again at once.
    session.on('Page.windowOpen', ({ url }) => this.#newWindow(url))
    session.on('Page.frameAttached', ({ frameId }) => this.frames.add(frameId))
    session.on(
      'Page.frameDetached',
      ({ frameId, reason }) => reason === 'remove' && this.frames.delete(frameId),
    )
    session.on('Target.attachedToTarget', ({ sessionId }) => {
      const frame = this.#parts.engine.session(sessionId)
      this.#tell(this.#equip(frame).finally(() => frame.send('Runtime.runIfWaitingForDebugger')))
    })
    await Promise.all([
      session.send('Page.enable'),
      session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      this.#kit.install(session),
      session.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'iframe' }],
      }),
    ])
  }

  /** Asks the rule; whatever it says, some addresses never load by the page's own wish. */
  #allows(url: string, top: boolean): boolean {
    try {
      const allowed = this.#navigationRule({ url: forOthers(url), top })
      return allowed && isWeb(url) && !new URL(url).username
    } catch (error) {
      log('error', 'platform.listener_failed', { name: 'navigation rule', error })
      return false
    }
  }

  #newWindow(url: string): void {
    try {
      this.#newWindowRule(forOthers(url))
    } catch (error) {
      log('error', 'platform.listener_failed', { name: 'new-window rule', error })
    }
  }

  /** Comes only once nothing can refuse the navigation any more: listeners then give up what the page has asked. */
  #announce(): void {
    // A redirect is no second navigation.
    if (this.#announced) return
    this.#announced = true
    this.#navigations++
    this.raise('navigating', { sameDocument: false })
    if (this.isLoading) return
    this.isLoading = true
    this.raise('loading', { on: true })
  }

  #arrived(url: string): void {
    // What needs no network has passed no gate.
    this.#announce()
    this.#announced = false
    this.#leaving = false
    this.#wish = null
    this.url = forOthers(url)
    this.title = ''
    if (this.owner) this.#kit.touch()
  }

  async #stopped(): Promise<void> {
    this.#leaving = false
    this.#announced = false
    // A refused navigation stops too, though nobody heard of it.
    if (!this.isLoading) return
    const navigation = this.#navigations
    if (!this.#settled) {
      // Else there is a way back to the blank page that the engine started with. Before a load has ended, the engine
      // may still take that one for the current.
      this.#settled = true
      await this.#session.send('Page.resetNavigationHistory').catch(() => {})
    }
    await this.#learnHistory()
    if (navigation !== this.#navigations) return
    this.#loadEnded()
    this.owner?.loaded()
  }

  #loadEnded(error?: Error): void {
    if (this.isLoading) {
      this.isLoading = false
      this.raise('loading', { on: false })
    }
    for (const settle of this.#waiting) settle(error)
    this.#waiting.clear()
  }

  #loadEnd(): Promise<void> {
    return new Promise((resolve, reject) => {
      this.#waiting.add(error => (error ? reject(error) : resolve()))
    })
  }

  async #learnHistory(): Promise<void> {
    try {
      const { currentIndex, entries } = await this.#session.send('Page.getNavigationHistory')
      this.canGoBack = currentIndex > 0
      this.canGoForward = currentIndex < entries.length - 1
    } catch {
      // The page has gone, and its history with it.
    }
  }

  async #travel(step: 1 | -1): Promise<void> {
    const { currentIndex, entries } = await this.#session.send('Page.getNavigationHistory')
    const entry = entries[currentIndex + step]
    if (!entry) return
    this.#wish = requestFor(entry.url)
    await this.#session.send('Page.navigateToHistoryEntry', { entryId: entry.id })
  }

  #answerDialog(type: string): void {
    let accept = type === 'alert'
    if (type === 'beforeunload') accept = this.#leaving || (this.owner?.mayClose() ?? true)
    // In a window the person answers all others.
    else if (!this.#parts.engine.hidden) return
    this.#tell(this.#session.send('Page.handleJavaScriptDialog', { accept }))
  }

  #titled(title: string): void {
    if (title === this.title) return
    this.title = title
    if (this.#fixedTitle !== null && title !== this.#fixedTitle) this.fixTitle(this.#fixedTitle)
    this.raise('title', { title })
  }

  #noted(note: Note): void {
    if (note.kind === 'refused') this.#allows(note.url, note.top)
    else if (note.kind === 'new-window') this.#newWindow(note.url)
    else if (note.kind === 'title') this.#titled(note.title)
    else if (note.kind === 'icons') this.raise('icons', { urls: note.urls })
    else this.owner?.noted(note)
  }

  #received(list: string, gone: boolean): void {
    const { document } = this.#kit
    const reply = (text: string) => {
      if (!gone && document === this.#kit.document) this.#kit.post(text)
    }
    const sender: Sender = { page: this, frame: gone ? null : { url: this.url, top: true } }
    for (const message of JSON.parse(list) as Envelope[]) {
      if ('file' in message) {
        const path = this.#kit.nextFilePath().catch(() => '')
        void path.then(path => reply(envelope(`"answer":${message.file}`, path)))
      } else if ('channel' in message) this.#parts.receive(sender, message, reply)
    }
  }

  /** For what answers nothing: the page may have gone meanwhile, and then there is nothing left to do. */
  #tell(doing: Promise<unknown>): void {
    doing.catch(error => log('debug', 'platform.page_missed', { error }))
  }
}

/** An address as the interception will name it. */
const requestFor = (url: string) => (URL.canParse(url) ? new URL(url).href : url).replace(/#.*/, '')
const closedFault = () => fault('CLOSED', 'This page is closed.')
