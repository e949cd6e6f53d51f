import type { Modifier, Page, PageEvents, Profile, Sender } from '../../contract.ts'
import { Emitter } from '../../emitter.ts'
import { fault } from '../../fault.ts'
import { log } from '../../log.ts'
import type { Session } from '../cdp/cdp-connection.ts'
import type { Engine } from '../engines/engine.ts'
import { type Envelope, envelope, quoted } from '../messaging/envelope.ts'
import { forOthers } from '../network/app-scheme.ts'
import { type DocumentGate, isWeb } from '../network/request-interception.ts'
import type { Note } from './content-script-events.ts'
import { KitLink, type KitParts } from './content-script-host.ts'
import { keyStroke } from './key-events.ts'
import { Navigation } from './navigation.ts'
import { capture, runScript } from './page-operations.ts'

type NavigationRule = Parameters<Page['setNavigationRule']>[0]
type NewWindowRule = Parameters<Page['setNewWindowRule']>[0]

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
  closeWished(): boolean
  /** A document has drawn something. */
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
  title = ''
  destroyed = false
  /** The window whose page this is, if it has one of its own. */
  owner: PageOwner | undefined

  readonly #parts: PageParts
  readonly #session: Session
  readonly #kit: KitLink
  readonly #navigation: Navigation
  #navigationRule: NavigationRule = () => false
  #newWindowRule: NewWindowRule = () => {}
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
    this.#navigation = new Navigation({
      session,
      frameId: parts.targetId,
      events: this,
      arrived: () => {
        this.title = ''
        if (this.owner) this.#kit.touch()
        this.raise('arrived', {})
      },
      loaded: () => this.owner?.loaded(),
    })
  }

  /** Takes hold of a page of the engine before that loads anything. */
  static async take(parts: PageParts): Promise<EnginePage> {
    const { engine, targetId } = parts
    const { sessionId } = await engine.send('Target.attachToTarget', { targetId, flatten: true })
    const session = engine.session(sessionId)
    const page = new EnginePage(parts, session)
    session.on('Page.lifecycleEvent', ({ frameId, name }) => {
      if (frameId === targetId && name === 'firstContentfulPaint' && page.url) page.owner?.painted()
    })
    session.on('Page.javascriptDialogOpening', ({ type }) => page.#answerDialog(type))
    await page.#equip(session)
    return page
  }

  get url(): string {
    return this.#navigation.url
  }

  get isLoading(): boolean {
    return this.#navigation.isLoading
  }

  get canGoBack(): boolean {
    return this.#navigation.canGoBack
  }

  get canGoForward(): boolean {
    return this.#navigation.canGoForward
  }

  async load(url: string): Promise<void> {
    await this.#navigation.load(url)
  }

  reload(): void {
    this.#tell(this.#navigation.reload())
  }

  goBack(): void {
    this.#tell(this.#navigation.step(-1))
  }

  goForward(): void {
    this.#tell(this.#navigation.step(1))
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

  async find(text: string, options: Parameters<Page['find']>[1]): ReturnType<Page['find']> {
    const found = (await this.#kit.call('find', text, options)) as
      | Awaited<ReturnType<Page['find']>>
      | undefined
    return found ?? { matches: 0, current: 0 }
  }

  endFind(): void {
    this.#tell(this.#kit.call('endFind'))
  }

  mayLoad({ url, frameId, redirected }: Parameters<DocumentGate['mayLoad']>[0]): boolean {
    const top = frameId === this.targetId
    const ours = top && !redirected && this.#navigation.isWished(url)
    if (!ours && !this.#allows(url, top)) return false
    if (top) this.#navigation.announce()
    return true
  }

  documentFailed(failure: Parameters<DocumentGate['documentFailed']>[0]): void {
    this.#navigation.failed(failure)
  }

  /** Holds the title against the page's own wishes. */
  fixTitle(title: string): void {
    this.#fixedTitle = title
    this.#tell(this.#kit.call('setTitle', title))
  }

  /** Settles once every frame that the page has by now is in the list. */
  async catchUp(): Promise<void> {
    // Its answer comes after the news of all frames; a page that has gone has none.
    await this.#session.send('Page.getFrameTree').catch(() => {})
  }

  crashed(reason: string, exitCode: number): void {
    this.raise('gone', { reason, exitCode })
    this.#navigation.end(fault('FAILED', 'The page has crashed.'))
  }

  ended(lost: boolean): void {
    this.destroyed = true
    this.#navigation.end(fault('CLOSED', 'This page is closed.'))
    this.raise('destroyed', {})
    this.owner?.ended(lost)
  }

  /** Brings the kit into the page, or into a frame of it that runs in a process of its own. */
  async #equip(session: Session): Promise<void> {
    // The kit misses a click whose event the page has stopped. That window is closed again at once.
    session.on('Page.windowOpen', ({ url }) => this.#newWindow(url))
    session.on('Page.frameAttached', ({ frameId }) => this.frames.add(frameId))
    session.on('Page.frameDetached', ({ frameId, reason }) => {
      // A frame that only moves to another process stays.
      if (reason === 'remove') this.frames.delete(frameId)
    })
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

  #answerDialog(type: string): void {
    let accept = type === 'alert'
    if (type === 'beforeunload') accept = this.#navigation.leaving || (this.owner?.closeWished() ?? true)
    // In a window the person answers all others.
    else if (!this.#parts.engine.hidden) return
    this.#tell(this.#session.send('Page.handleJavaScriptDialog', { accept }))
  }

  #noted(note: Note): void {
    if (note.kind === 'refused') this.#allows(note.url, note.top)
    else if (note.kind === 'new-window') this.#newWindow(note.url)
    else if (note.kind === 'title') this.#titled(note.title)
    else if (note.kind === 'icons') this.raise('icons', { urls: note.urls })
    else this.owner?.noted(note)
  }

  #titled(title: string): void {
    if (title === this.title) return
    this.title = title
    if (this.#fixedTitle !== null && title !== this.#fixedTitle) this.fixTitle(this.#fixedTitle)
    this.raise('title', { title })
  }

  #received(list: string, gone: boolean): void {
    const { document } = this.#kit
    const reply = (text: string) => {
      if (!gone && document === this.#kit.document) this.#kit.post(text)
    }
    const messages = parseList(list)
    const sender: Sender = { page: this, frame: gone ? null : { url: this.url, top: true } }
    for (const message of messages) {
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

function parseList(list: string): Envelope[] {
  try {
    return JSON.parse(list)
  } catch {
    // Only a page that has tampered with its own scripts sends this. The error would quote it.
    log('warn', 'platform.message_unreadable')
    return []
  }
}
