import { randomUUID } from 'node:crypto'
import type { Session } from '../cdp/cdp-connection.ts'
import kit from '../injected/content-script.ts?script'
import start from '../injected/main-world.ts?script'
import { inPieces, outbox } from '../messaging/envelope.ts'
import type { Note } from './content-script-events.ts'

/** The world that the kit runs in. Its bindings exist nowhere else, so no script of the page can call them. */
const WORLD = 'orvo'
const BINDINGS = ['orvoPart', 'orvoPost', 'orvoNote']

export interface KitParts {
  session: Session
  /** The page's top frame. */
  frameId: string
  /** The bridge script, or "" for a page that has none. */
  bridge: string
  versions: { shell: string; engine: string; runtime: string }
  developerTools: boolean
  noted(note: Note): void
  /** A list of envelopes; `gone` when the document that sent it no longer shows. */
  posted(list: string, gone: boolean): void
}

/** The main process's hold on the kit of one page. */
export class KitLink {
  /** Counts the documents: the engine's own numbers for them begin again after a crash. */
  document = 0
  /** Where the kit of the document that now shows runs; null while there is none. */
  #context: number | null = null
  readonly #parts: KitParts
  readonly #hello = randomUUID()
  readonly #post: (envelope: string) => void
  #coming = ''

  constructor(parts: KitParts) {
    this.#parts = parts
    this.#post = outbox(list => inPieces(list, this.#carrier()))
    const { session, frameId } = parts
    session.on('Runtime.executionContextCreated', ({ context }) => {
      if (context.name !== WORLD || context.auxData?.frameId !== frameId) return
      this.#context = context.id
      this.document++
      this.#coming = ''
    })
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      if (executionContextId === this.#context) this.#context = null
    })
    session.on('Runtime.executionContextsCleared', () => {
      this.#context = null
    })
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name !== 'orvoPart' && name !== 'orvoPost') return
      this.#coming += payload
      if (name === 'orvoPart') return
      const list = this.#coming
      this.#coming = ''
      parts.posted(list, executionContextId !== this.#context)
    })
  }

  /** Puts the kit into every document to come of this page, or of a frame that runs in a process of its own. */
  async install(session: Session): Promise<void> {
    const { bridge, versions, developerTools } = this.#parts
    const hello = this.#hello
    const mac = process.platform === 'darwin'
    const side = { hello, os: process.platform, arch: process.arch, versions }
    const pageScripts = bridge ? `${start}\nif (window === window.top) {\n${bridge}\n}` : start
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name === 'orvoNote') this.#parts.noted(JSON.parse(payload))
    })
    await Promise.all([
      session.send('Runtime.enable'),
      ...BINDINGS.map(name => session.send('Runtime.addBinding', { name, executionContextName: WORLD })),
      // The kit first: it waits for the other's greeting.
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        worldName: WORLD,
        source: withOrvo(kit, { hello, mac, developerTools }),
      }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: withOrvo(pageScripts, side) }),
    ])
  }

  /** Reaches the document that now shows, or nobody. */
  post(envelope: string): void {
    this.#post(envelope)
  }

  /** Calls a function of the kit; undefined while no document shows. */
  async call(name: 'find' | 'endFind' | 'setTitle', ...values: unknown[]): Promise<unknown> {
    const given = values.map(value => JSON.stringify(value)).join()
    return (await this.#evaluate(`orvoKit.${name}(${given})`, true))?.value
  }

  /** The path of the file that the page asked about first; "" when it was made in the page. */
  async nextFilePath(): Promise<string> {
    const file = await this.#evaluate('orvoKit.nextFile()', false)
    if (!file?.objectId) return ''
    return (await this.#parts.session.send('DOM.getFileInfo', { objectId: file.objectId })).path
  }

  /**
   * Makes the engine believe that the person has touched the document: it asks no untouched one whether it may be
   * closed.
   */
  touch(): void {
    const expression = '0'
    // A document that is gone needs no touch.
    this.#parts.session.send('Runtime.evaluate', { expression, userGesture: true }).catch(() => {})
  }

  async #evaluate(expression: string, returnByValue: boolean) {
    if (this.#context === null) return undefined
    const options = { expression, returnByValue, contextId: this.#context }
    return (await this.#parts.session.send('Runtime.evaluate', options)).result
  }

  /** Every piece of a text goes to the same document, also when another takes its place meanwhile. */
  #carrier(): (piece: string, last: boolean) => void {
    const contextId = this.#context
    if (contextId === null) return () => {}
    return (piece, last) => {
      const expression = `orvoKit.deliver(${JSON.stringify(piece)},${last})`
      this.#parts.session.send('Runtime.evaluate', { expression, contextId }).catch(() => {})
    }
  }
}

/** A script that finds `orvo` without leaving it, or anything else, in the page. */
const withOrvo = (script: string, orvo: object) =>
  `(orvo => {'use strict';\n${script}\n})(${JSON.stringify(orvo)})`
