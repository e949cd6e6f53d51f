import { randomUUID } from 'node:crypto'
import type { CdpSession } from '../cdp/cdp-connection.ts'
import contentScript from '../injected/content-script.ts?script'
import mainWorldScript from '../injected/main-world.ts?script'
import { inChunks, outbox } from '../messaging/envelope.ts'
import type { ContentScriptEvent } from './content-script-events.ts'

/** The isolated world of the content script. The bindings exist only there, so the page's scripts cannot call them. */
const WORLD = 'orvo'
const BINDINGS = ['orvoChunk', 'orvoPost', 'orvoEvent']

type ContentScriptFunction = 'find' | 'endFind' | 'setTitle' | 'placeView' | 'drawView' | 'removeView'

/** What only the interface's page has. A view's page, which shows the open web, gets none of it. */
export interface BridgeOptions {
  script: string
  versions: { shell: string; engine: string; runtime: string }
  developerTools: boolean
}

export interface ContentScriptOptions {
  session: CdpSession
  /** The page's top frame. */
  frameId: string
  bridge: BridgeOptions | null
  onContentEvent(event: ContentScriptEvent): void
  /** Receives a JSON list of envelopes; `stale` when the document that sent it has been replaced. */
  onMessages(list: string, stale: boolean): void
}

/**
 * The main process's end of the content script of one page. It injects the script into every document, calls its
 * functions with `Runtime.evaluate`, and receives its events and the page's messages through DevTools bindings.
 */
export class ContentScriptHost {
  /** Counts the documents. Context ids cannot serve for that: they start again after a crash. */
  document = 0
  /** The execution context of the content script in the current top document; null while there is none. */
  #context: number | null = null
  readonly #options: ContentScriptOptions
  readonly #handshake = randomUUID()
  readonly #post: (envelope: string) => void
  #incoming = ''

  constructor(options: ContentScriptOptions) {
    this.#options = options
    this.#post = outbox(list => inChunks(list, this.#chunkSender()))
    const { session, frameId } = options
    session.on('Runtime.executionContextCreated', ({ context }) => {
      if (context.name !== WORLD || context.auxData?.frameId !== frameId) return
      this.#context = context.id
      this.document++
      this.#incoming = ''
    })
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      if (executionContextId === this.#context) this.#context = null
    })
    session.on('Runtime.executionContextsCleared', () => {
      this.#context = null
    })
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name !== 'orvoChunk' && name !== 'orvoPost') return
      this.#incoming += payload
      if (name === 'orvoChunk') return
      const list = this.#incoming
      this.#incoming = ''
      options.onMessages(list, executionContextId !== this.#context)
    })
  }

  /** Injects our scripts into every future document of a session: the page's own, or an out-of-process frame's. */
  async install(session: CdpSession): Promise<void> {
    const { bridge } = this.#options
    const handshake = this.#handshake
    const mac = process.platform === 'darwin'
    const settings = { handshake, mac, developerTools: bridge?.developerTools ?? false, embedded: !bridge }
    const mainWorld = bridge
      ? withOrvo(`${mainWorldScript}\nif (window === window.top) {\n${bridge.script}\n}`, {
          handshake,
          os: process.platform,
          arch: process.arch,
          versions: bridge.versions,
        })
      : withOrvo(mainWorldScript, { handshake })
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name === 'orvoEvent') this.#options.onContentEvent(JSON.parse(payload))
    })
    await Promise.all([
      session.send('Runtime.enable'),
      ...BINDINGS.map(name => session.send('Runtime.addBinding', { name, executionContextName: WORLD })),
      // The content script comes first: it must be listening when the main-world script sends the handshake.
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        worldName: WORLD,
        source: withOrvo(contentScript, settings),
      }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: mainWorld }),
    ])
  }

  /** Sends to the current document; dropped while there is none. */
  post(envelope: string): void {
    this.#post(envelope)
  }

  /** Calls a function of the content script and awaits its result; undefined while there is no document. */
  async call(name: ContentScriptFunction, ...values: unknown[]): Promise<unknown> {
    if (this.#context === null) return undefined
    // As arguments, large values (a view's pictures) do not pass through the JavaScript parser.
    const { result } = await this.#options.session.send('Runtime.callFunctionOn', {
      functionDeclaration: `(...values) => orvoContentScript.${name}(...values)`,
      arguments: values.map(value => ({ value })),
      executionContextId: this.#context,
      awaitPromise: true,
      returnByValue: true,
    })
    return result.value
  }

  /**
   * Has the current document accept a caller's key, if the condition holds there, and returns whether it does. A blank
   * page has no content script to refuse one.
   */
  async expectKey(condition: string): Promise<boolean> {
    if (this.#context === null) return true
    const expecting = this.#options.session.send('Runtime.evaluate', {
      expression: `Promise.resolve(${condition}).then(met => met === true && orvoContentScript.expectKey())`,
      contextId: this.#context,
      awaitPromise: true,
      returnByValue: true,
    })
    // It fails when the document goes meanwhile.
    return expecting.then(({ result }) => result.value === true).catch(() => false)
  }

  /** The path of the oldest file that the page has asked about; "" for one that a script created. */
  async nextFilePath(): Promise<string> {
    if (this.#context === null) return ''
    const { result: file } = await this.#options.session.send('Runtime.evaluate', {
      expression: 'orvoContentScript.nextFile()',
      contextId: this.#context,
    })
    if (!file.objectId) return ''
    return (await this.#options.session.send('DOM.getFileInfo', { objectId: file.objectId })).path
  }

  /** Gives the document user activation: without it the engine skips `beforeunload` and closes the window unasked. */
  grantUserActivation(): void {
    const expression = '0'
    // Fails only when the document is gone already.
    this.#options.session.send('Runtime.evaluate', { expression, userGesture: true }).catch(() => {})
  }

  /** Returns a sender bound to the current document, so that no chunk of a message reaches its successor. */
  #chunkSender(): (chunk: string, last: boolean) => void {
    const contextId = this.#context
    if (contextId === null) return () => {}
    return (chunk, last) => {
      const expression = `orvoContentScript.deliver(${JSON.stringify(chunk)},${last})`
      // Fails only when that document is gone, and then its messages are to be dropped.
      this.#options.session.send('Runtime.evaluate', { expression, contextId }).catch(() => {})
    }
  }
}

/** Wraps a script so that it sees the given values as `orvo` and leaves no globals in the page. */
const withOrvo = (script: string, orvo: object) =>
  `(orvo => {'use strict';\n${script}\n})(${JSON.stringify(orvo)})`
