import type { Protocol } from 'devtools-protocol'
import { within } from '../../../node/within.ts'
import type { Modifier, Page, PageEvents, PlatformError, Profile, Sender } from '../../contract.ts'
import { Emitter } from '../../emitter.ts'
import { fault } from '../../fault.ts'
import { log } from '../../log.ts'
import type { CdpSession } from '../cdp/cdp-connection.ts'
import { fireAndForget } from '../cdp/fire-and-forget.ts'
import type { Engine } from '../engines/engine.ts'
import { type Envelope, envelope, quote } from '../messaging/envelope.ts'
import { toPublicUrl } from '../network/app-scheme.ts'
import { isHttp, type NavigationGate } from '../network/request-interception.ts'
import type { ContentScriptEvent } from './content-script-events.ts'
import { type BridgeOptions, ContentScriptHost } from './content-script-host.ts'
import { Navigation } from './navigation.ts'
import { capture, pressKey, runScript } from './page-operations.ts'

type NavigationRule = Parameters<Page['setNavigationRule']>[0]
type NewWindowRule = Parameters<Page['setNewWindowRule']>[0]

export type JavaScriptDialog = Protocol.Page.JavascriptDialogOpeningEvent

/** Receives a message of the page. `reply` reaches the document that sent it, and is dropped once that is gone. */
export type MessageReceiver = (
  sender: Sender,
  message: Extract<Envelope, { channel: string }>,
  reply: (text: string) => void,
) => void

export interface PageOptions {
  engine: Engine
  targetId: string
  profile: Profile
  /** Null for a view's page. */
  bridge: (BridgeOptions & { receive: MessageReceiver }) | null
}

/** The window or the view that a page belongs to. */
export interface PageOwner {
  /** Resolves to whether the dialog is accepted, or to null to leave it to the engine's own window. */
  answerDialog(dialog: JavaScriptDialog): Promise<boolean | null>
  onContentEvent(event: ContentScriptEvent): void
  /** Resolves to the paths for a view's file field; none when it is cancelled. */
  chooseFiles?(): Promise<string[]>
  /** A caller is about to act on the page, so what the page does next is no answer to the person. */
  automated?(): void
  /** Whether a view's page may ask for a new window now. */
  mayOpenWindow?(): boolean
  /** A document has drawn something. */
  painted?(): void
  loaded?(): void
  /** `lost` when the engine has ended unasked. */
  ended?(lost: boolean): void
}

/** A frame that is busy for longer is not waited for. */
const FRAME_ANSWER_MS = 500

/** With nobody to ask, an alert is acknowledged, a page may be left, and every question is declined. */
export const defaultAnswer = ({ type }: JavaScriptDialog) => type === 'alert' || type === 'beforeunload'

let lastId = 0

/**
 * One page target of an engine. `Navigation` follows where it goes and `ContentScriptHost` speaks with our script
 * inside it; this class joins them into the contract's `Page` and applies the navigation and new-window rules.
 */
export class EnginePage extends Emitter<PageEvents> implements Page, NavigationGate {
  readonly id = ++lastId
  readonly profile: Profile
  readonly targetId: string
  /** Every frame that is known to belong to this page. */
  readonly frames: Set<string>
  readonly session: CdpSession
  readonly contentScript: ContentScriptHost
  title = ''
  /** Whether its window is minimised or covered by others. */
  hidden = false
  destroyed = false
  owner: PageOwner | undefined

  readonly #options: PageOptions
  readonly #navigation: Navigation
  #navigationRule: NavigationRule = () => false
  #newWindowRule: NewWindowRule = () => {}
  #fixedTitle: string | null = null
  /** Why the key that is being pressed reached nothing. */
  #keyRefusal: Error | undefined
  /** Answers the dialog that is open, if one is. */
  #endDialog = () => {}
  /** A caller has loaded a download and knows it. The engine reports it a moment later. */
  #loadedDownload = false
  readonly #filePaths = new Set<string>()
  /** Of frames in processes of their own, as those of other sites are. */
  readonly #frameSessions = new Map<string, CdpSession>()
  /** From a crash until the next document. The engine would hold commands back for that long. */
  #crashed = false

  private constructor(options: PageOptions, session: CdpSession) {
    super()
    this.#options = options
    this.session = session
    this.profile = options.profile
    this.targetId = options.targetId
    this.frames = new Set([options.targetId])
    this.contentScript = new ContentScriptHost({
      bridge: options.bridge,
      session,
      frameId: options.targetId,
      onContentEvent: event => this.#onContentEvent(event),
      onMessages: (list, stale) => this.#onMessages(list, stale),
    })
    this.#navigation = new Navigation({
      session,
      frameId: options.targetId,
      events: this,
      embedded: !options.bridge,
      arrived: () => {
        this.title = ''
        this.#crashed = false
        if (options.bridge) this.contentScript.grantUserActivation()
        this.raise('arrived', {})
      },
      loaded: () => this.owner?.loaded?.(),
    })
    this.on('navigating', ({ sameDocument }) => sameDocument || this.#endDialog())
  }

  /** Attaches to a page target. Call it before the page loads anything. */
  static async attach(options: PageOptions): Promise<EnginePage> {
    const { engine, targetId } = options
    const { sessionId } = await engine.send('Target.attachToTarget', { targetId, flatten: true })
    const session = engine.session(sessionId)
    const page = new EnginePage(options, session)
    session.on('Page.lifecycleEvent', ({ frameId, name }) => {
      if (frameId === targetId && name === 'firstContentfulPaint' && page.url) page.owner?.painted?.()
    })
    session.on('Page.javascriptDialogOpening', dialog => fireAndForget(page.#answerDialog(dialog)))
    await page.#instrument(session)
    return page
  }

  get url(): string {
    return this.#navigation.url
  }

  get isLoading(): boolean {
    return this.#navigation.isLoading
  }

  get answersPost(): boolean {
    return this.#navigation.answersPost
  }

  get canGoBack(): boolean {
    return this.#navigation.canGoBack
  }

  get canGoForward(): boolean {
    return this.#navigation.canGoForward
  }

  /** Whether the engine is about to leave the document. */
  get leaving(): boolean {
    return this.#navigation.leaving
  }

  async load(url: string): Promise<void> {
    this.#leave()
    await this.#navigation.load(url).catch((error: PlatformError) => {
      this.#loadedDownload = error.code === 'DOWNLOAD'
      throw error
    })
  }

  reload(): void {
    this.#leave()
    fireAndForget(this.#navigation.reload())
  }

  goBack(): void {
    this.#leave()
    fireAndForget(this.#navigation.step(-1))
  }

  goForward(): void {
    this.#leave()
    fireAndForget(this.#navigation.step(1))
  }

  stop(): Promise<void> {
    return this.#navigation.stop()
  }

  close(): void {
    fireAndForget(this.#options.engine.send('Target.closeTarget', { targetId: this.targetId }))
  }

  send(channel: string, payload: unknown): void {
    if (!this.destroyed) this.contentScript.post(envelope(`"channel":${quote(channel)}`, payload))
  }

  setNavigationRule(rule: NavigationRule): void {
    this.#navigationRule = rule
  }

  setNewWindowRule(rule: NewWindowRule): void {
    this.#newWindowRule = rule
  }

  async run(script: string, options: Parameters<Page['run']>[1] = {}): Promise<unknown> {
    if (this.#crashed) throw pageCrashed()
    if (options.gesture) this.owner?.automated?.()
    return runScript(this.session, this.targetId, script, options)
  }

  async press(key: string, modifiers: Modifier[] = [], condition = 'true'): Promise<void> {
    if (this.#crashed) throw pageCrashed()
    this.owner?.automated?.()
    this.#keyRefusal = undefined
    const expectKey = () => this.contentScript.expectKey(condition)
    if (!(await pressKey(this.session, key, modifiers, expectKey))) throw pageChanged()
    // The engine's answer can overtake a document's refusal. The document's own answer cannot.
    const sessions = [this.session, ...this.#frameSessions.values()]
    const answers = sessions.map(session => session.send('Page.getFrameTree'))
    await within(FRAME_ANSWER_MS, Promise.allSettled(answers))
    if (this.#keyRefusal) throw this.#keyRefusal
  }

  async capture(): ReturnType<Page['capture']> {
    return this.#crashed ? null : capture(this.session)
  }

  async find(text: string, options: Parameters<Page['find']>[1]): ReturnType<Page['find']> {
    const found = (await this.contentScript.call('find', text, options)) as
      | Awaited<ReturnType<Page['find']>>
      | undefined
    return found ?? { matches: 0, current: 0 }
  }

  endFind(): void {
    fireAndForget(this.contentScript.call('endFind'))
  }

  hasFile(path: string): boolean {
    return this.#filePaths.has(path)
  }

  mayLoad({ url, method, frameId, redirected }: Parameters<NavigationGate['mayLoad']>[0]): boolean {
    const top = frameId === this.targetId
    const ours = top && !redirected && this.#navigation.isRequested(url)
    if (!ours && !this.#allows(url, top)) return false
    if (top) this.#navigation.announce(method)
    return true
  }

  documentFailed(failure: Parameters<NavigationGate['documentFailed']>[0]): void {
    this.#navigation.failed(failure)
  }

  /** Sets the title, and sets it again whenever the page changes it. */
  fixTitle(title: string): void {
    this.#fixedTitle = title
    fireAndForget(this.contentScript.call('setTitle', title))
  }

  /** Resolves once every frame that the page has at this moment is in `frames`. */
  async syncFrames(): Promise<void> {
    // A session keeps its order, so the answer comes after all `frameAttached` events. It fails only for a closed page.
    await this.session.send('Page.getFrameTree').catch(() => {})
  }

  crashed(reason: string, exitCode: number): void {
    this.#crashed = true
    this.raise('gone', { reason, exitCode })
    this.#navigation.end(pageCrashed())
  }

  ended(lost: boolean): void {
    this.destroyed = true
    this.#navigation.end(fault('CLOSED', 'This page is closed.'))
    this.raise('destroyed', {})
    this.owner?.ended?.(lost)
  }

  /** Sets up a session, the page's own or an out-of-process frame's: frame tracking, pop-ups and our scripts. */
  async #instrument(session: CdpSession): Promise<void> {
    // The content script misses a click whose propagation the page stopped. `PageRegistry` closes that window.
    session.on('Page.windowOpen', ({ url }) => this.#newWindow(url))
    session.on('Page.frameAttached', ({ frameId }) => this.frames.add(frameId))
    session.on('Page.frameDetached', ({ frameId, reason }) => {
      // A frame that only moves to another process stays.
      if (reason === 'remove') this.frames.delete(frameId)
    })
    session.on('Target.attachedToTarget', ({ sessionId }) => {
      const frame = this.#options.engine.session(sessionId)
      this.#frameSessions.set(sessionId, frame)
      fireAndForget(this.#instrument(frame).finally(() => frame.send('Runtime.runIfWaitingForDebugger')))
    })
    session.on('Target.detachedFromTarget', ({ sessionId }) => this.#frameSessions.delete(sessionId))
    session.on('Page.downloadWillBegin', () => {
      // On a busy machine this comes together with the answer to `load`, which sets the flag only a moment later.
      setImmediate(() => {
        if (!this.#loadedDownload) this.raise('download-refused', {})
        this.#loadedDownload = false
      })
    })
    session.on('Page.fileChooserOpened', chooser => fireAndForget(this.#chooseFiles(session, chooser)))
    await Promise.all([
      session.send('Page.enable'),
      // A headless engine has no file dialog to show.
      this.#options.bridge ?? session.send('Page.setInterceptFileChooserDialog', { enabled: true }),
      session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      this.contentScript.install(session),
      session.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'iframe' }],
      }),
    ])
  }

  /** Asks the navigation rule. Whatever it says, a page can only go to http(s) addresses without a user name. */
  #allows(url: string, top: boolean): boolean {
    try {
      const allowed = this.#navigationRule({ url: toPublicUrl(url), top })
      return allowed && isHttp(url) && !new URL(url).username
    } catch (error) {
      log('error', 'platform.listener_failed', { name: 'navigation rule', error })
      return false
    }
  }

  #leave(): void {
    this.owner?.automated?.()
    this.#endDialog()
  }

  #newWindow(url: string): void {
    if (this.owner?.mayOpenWindow?.() === false) {
      this.raise('window-refused', { url: toPublicUrl(url) })
      return
    }
    try {
      this.#newWindowRule(toPublicUrl(url))
    } catch (error) {
      log('error', 'platform.listener_failed', { name: 'new-window rule', error })
    }
  }

  async #answerDialog(dialog: JavaScriptDialog): Promise<void> {
    // A navigation closes the dialog while the person is still being asked. Their answer must not go to a later one.
    let open = true
    const unsubscribe = this.session.on('Page.javascriptDialogClosed', () => {
      open = false
      unsubscribe()
    })
    const accept = await (this.owner
      ? Promise.race([this.owner.answerDialog(dialog), this.#answerWhenLeaving(dialog)])
      : defaultAnswer(dialog))
    if (accept === null || !open) return
    if (dialog.type === 'beforeunload' && !accept) this.#navigation.stay()
    await this.session.send('Page.handleJavaScriptDialog', { accept, promptText: dialog.defaultPrompt })
  }

  /**
   * Once the next document is there, the engine takes no answer to a dialog of this one any more, and waits for it for
   * ever. So a dialog gets its answer as soon as the page is left, while the person may still be reading. Only the
   * question whether to leave is theirs alone.
   */
  #answerWhenLeaving(dialog: JavaScriptDialog): Promise<boolean> {
    return new Promise(resolve => {
      if (dialog.type === 'beforeunload') return
      this.#endDialog = () => resolve(defaultAnswer(dialog))
      if (this.leaving) this.#endDialog()
    })
  }

  async #chooseFiles(session: CdpSession, chooser: Protocol.Page.FileChooserOpenedEvent): Promise<void> {
    const { backendNodeId, mode } = chooser
    // Without a node it is the File System Access API, which cannot be answered.
    if (backendNodeId === undefined) return
    const { document } = this.contentScript
    const chosen = (await this.owner?.chooseFiles?.()) ?? []
    // The files were chosen for the site that asked, and the node's id may by now belong to another.
    if (chosen.length === 0 || document !== this.contentScript.document) return
    const files = mode === 'selectSingle' ? chosen.slice(0, 1) : chosen
    await session.send('DOM.setFileInputFiles', { backendNodeId, files })
  }

  #onContentEvent(event: ContentScriptEvent): void {
    if (event.kind === 'refused') this.#allows(event.url, event.top)
    else if (event.kind === 'new-window') this.#newWindow(event.url)
    else if (event.kind === 'title') this.#setTitle(event.title)
    else if (event.kind === 'key-refused')
      this.#keyRefusal = event.top ? pageChanged() : focusInForeignFrame()
    else if (event.kind === 'icons') this.raise('icons', { urls: event.urls })
    else this.owner?.onContentEvent(event)
  }

  #setTitle(title: string): void {
    if (title === this.title) return
    this.title = title
    if (this.#fixedTitle !== null && title !== this.#fixedTitle) this.fixTitle(this.#fixedTitle)
    this.raise('title', { title })
  }

  #onMessages(list: string, stale: boolean): void {
    const { document } = this.contentScript
    const reply = (text: string) => {
      if (!stale && document === this.contentScript.document) this.contentScript.post(text)
    }
    const messages = parseList(list)
    const sender: Sender = { page: this, frame: stale ? null : { url: this.url, top: true } }
    for (const message of messages) {
      if ('file' in message) {
        const path = this.contentScript.nextFilePath().catch(() => '')
        void path.then(path => {
          this.#filePaths.add(path)
          reply(envelope(`"answer":${message.file}`, path))
        })
      } else if ('channel' in message) this.#options.bridge?.receive(sender, message, reply)
    }
  }
}

const pageCrashed = () => fault('FAILED', 'The page has crashed.')
const pageChanged = () => fault('FAILED', 'The page changed before it got the key.')
const focusInForeignFrame = () =>
  fault('FAILED', 'The focus is in a frame of another site, which got no key.')

function parseList(list: string): Envelope[] {
  try {
    return JSON.parse(list)
  } catch {
    // Only a page that has tampered with the bridge sends this. The error is not logged, as it would quote the page.
    log('warn', 'platform.message_unreadable')
    return []
  }
}
