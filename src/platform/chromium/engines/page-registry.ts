import { fault } from '../../fault.ts'
import type { InternalPages } from '../dialogs/internal-pages.ts'
import type { EnginePage } from '../pages/page.ts'
import type { Engine } from './engine.ts'

/** The pages that we opened in one engine. Any other, such as a pop-up, is closed as soon as the engine reports it. */
export class PageRegistry {
  /** The target id of the page that the engine started with. */
  readonly initialTargetId: Promise<string>
  readonly #pages = new Map<string, EnginePage>()
  /** The addresses of pages that we are opening. */
  readonly #expected = new Set<string>()

  constructor(engine: Engine, internalPages: InternalPages) {
    let initialTargetId: string | undefined
    this.initialTargetId = new Promise((resolve, reject) => {
      engine.closed.then(() => reject(fault('CLOSED', 'The web engine ended before it had a page.')))
      engine.on('Target.targetCreated', ({ targetInfo: target }) => {
        if (target.type !== 'page') return
        if (initialTargetId === undefined) {
          initialTargetId = target.targetId
          resolve(initialTargetId)
        } else if (
          !this.#expected.delete(target.url) &&
          !internalPages.claims(target) &&
          !isInspector(target.url)
        ) {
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

  /** Spares the page that is about to be opened at this address. */
  expect(url: string): void {
    this.#expected.add(url)
  }

  add(page: EnginePage): void {
    this.#pages.set(page.targetId, page)
  }

  async ownerOf(frameId: string): Promise<EnginePage | undefined> {
    const find = () => [...this.#pages.values()].find(page => page.frames.has(frameId))
    const owner = find()
    if (owner) return owner
    // The request for a frame's document can arrive before the page's own event about the new frame.
    // The first page that knows it ends the wait, as another may be stuck in a script.
    const synced = [...this.#pages.values()].map(page => page.syncFrames())
    await new Promise<unknown>(resolve => {
      for (const sync of synced) void sync.then(() => find() && resolve(null))
      void Promise.all(synced).then(resolve)
    })
    return find()
  }

  #remove(targetId: string, lost = false): void {
    const page = this.#pages.get(targetId)
    this.#pages.delete(targetId)
    page?.ended(lost)
  }
}

const isInspector = (url: string) => url.startsWith('devtools://')
