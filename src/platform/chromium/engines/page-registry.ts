import { fault } from '../../fault.ts'
import type { OwnPages } from '../dialogs/internal-pages.ts'
import type { EnginePage } from '../pages/page.ts'
import type { Engine } from './engine.ts'

/** The pages that the layer made in one engine. Any other is closed before anybody sees it. */
export class PageRoll {
  /** The page that the engine started with. */
  readonly first: Promise<string>
  readonly #pages = new Map<string, EnginePage>()

  constructor(engine: Engine, own: OwnPages) {
    let first: string | undefined
    this.first = new Promise((resolve, reject) => {
      engine.closed.then(() => reject(fault('CLOSED', 'The web engine ended before it had a page.')))
      engine.on('Target.targetCreated', ({ targetInfo: target }) => {
        if (target.type !== 'page') return
        if (first === undefined) {
          first = target.targetId
          resolve(first)
        } else if (!own.claims(target) && !isInspector(target.url)) {
          // It may have closed itself.
          engine.send('Target.closeTarget', { targetId: target.targetId }).catch(() => {})
        }
      })
    })
    engine.on('Target.targetCrashed', ({ targetId, status, errorCode }) =>
      this.#pages.get(targetId)?.crashed(status, errorCode),
    )
    engine.on('Target.targetDestroyed', ({ targetId }) => this.#remove(targetId))
    engine.ended.then(({ code }) => {
      for (const [targetId, page] of this.#pages) {
        if (!engine.ending) page.crashed('engine-gone', code ?? -1)
        this.#remove(targetId, !engine.ending)
      }
    })
  }

  add(page: EnginePage): void {
    this.#pages.set(page.targetId, page)
  }

  /** A page that shows a document of this origin. */
  at(origin: string): EnginePage | undefined {
    return [...this.#pages.values()].find(({ url }) => URL.canParse(url) && new URL(url).origin === origin)
  }

  async ownerOf(frameId: string): Promise<EnginePage | undefined> {
    const find = () => [...this.#pages.values()].find(page => page.frames.has(frameId))
    const owner = find()
    if (owner) return owner
    // The engine may tell of a frame's document before the page tells of the frame.
    await Promise.all([...this.#pages.values()].map(page => page.catchUp()))
    return find()
  }

  #remove(targetId: string, lost = false): void {
    const page = this.#pages.get(targetId)
    this.#pages.delete(targetId)
    page?.ended(lost)
  }
}

const isInspector = (url: string) => url.startsWith('devtools://')
