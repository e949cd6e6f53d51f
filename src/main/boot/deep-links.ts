import { BRAND } from '../../shared/brand.ts'
import { NAVIGATE_CHANNEL } from '../../shared/ipc/page-bridge.ts'
import { createLogger, MAIN_EVENTS } from '../log/index.ts'
import { showExistingMainWindow, type WindowRegistry } from '../windows/index.ts'

const LINK = new RegExp(`^${BRAND.urlScheme}://([\\w./-]+)$`)

const log = createLogger('main')

/** Passes orvo:// links on to the interface, and queues them until its page has loaded. */
export class DeepLinks {
  readonly #windowRegistry: WindowRegistry
  #paths: string[] = []

  constructor(windowRegistry: WindowRegistry) {
    this.#windowRegistry = windowRegistry
  }

  /** Anyone can send one, so it can name a place in the interface and nothing else. */
  accept(url: string): void {
    const place = LINK.exec(url)?.[1]
    if (place === undefined) {
      log.warn(MAIN_EVENTS.deepLinkRejected)
      return
    }
    const path = `/${place}`
    log.info(MAIN_EVENTS.deepLinkReceived, { path })
    this.#paths.push(path)
    this.flush()
  }

  flush(): void {
    const page = this.#windowRegistry.main?.page
    // A page without an address is still to be loaded; the boot flushes after that.
    if (!page?.url || this.#paths.length === 0) return
    if (page.isLoading) {
      page.once('loading', () => this.flush())
      return
    }
    showExistingMainWindow(this.#windowRegistry)
    for (const path of this.#paths.splice(0)) page.send(NAVIGATE_CHANNEL, { path })
  }
}
