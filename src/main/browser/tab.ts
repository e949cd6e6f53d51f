import { randomUUID } from 'node:crypto'
import type { Page, View } from '../../platform/contract.ts'
import type { BrowserTabState, BrowserTarget } from '../../shared/browser.ts'
import type { ElementReferenceStore, ReferencedElement } from './element-references.ts'
import { BrowserStaleElementError } from './errors.ts'
import { loadFavicon } from './favicon.ts'
import { isAllowedBrowserUrl, validateSelector } from './policy.ts'

export interface TabOptions {
  references: ElementReferenceStore
  /** What `describe` returns has changed. */
  changed(): void
  /** The page wants a new window at an address that the policy allows. */
  popUp(url: string): void
}

/** One tab: a view that is held to the URL policy, and what is known about the page in it. */
export class Tab {
  readonly id: string = randomUUID()
  readonly view: View
  readonly page: Page
  /** Rises whenever the top frame starts to navigate, within the document too. Element references last for one. */
  revision = 0

  readonly #options: TabOptions
  #faviconDataUrl: string | null = null
  #refusedDownload = false
  /** Counts the documents, so that a slow icon does not end up on the next. */
  #document = 0

  constructor(view: View, options: TabOptions) {
    const { page } = view
    const { references, changed, popUp } = options
    this.view = view
    this.page = page
    this.#options = options

    // Both replace the rules that every new page gets, which are the interface's and open the person's own browser.
    page.setNavigationRule(({ url, top }) => !top || isAllowedBrowserUrl(url))
    page.setNewWindowRule(url => isAllowedBrowserUrl(url) && popUp(url))

    page.on('navigating', ({ sameDocument }) => {
      this.revision++
      references.clearTab(this.id)
      // A page reports its icons once, so a single-page application would lose its own at the first click.
      if (sameDocument) return
      this.#document++
      this.#faviconDataUrl = null
      this.#refusedDownload = false
    })
    // A snapshot that was taken after the navigation had started may still be of the old document.
    page.on('arrived', () => references.clearTab(this.id))
    page.on('icons', ({ urls }) => void this.#loadIcon(urls))
    page.on('download-refused', () => this.tellOfDownload())
    for (const event of ['navigating', 'arrived', 'loading', 'title'] as const) page.on(event, changed)
  }

  describe(active: boolean): BrowserTabState {
    const { title, url, isLoading: loading, canGoBack, canGoForward } = this.page
    return {
      id: this.id,
      title,
      url,
      active,
      loading,
      canGoBack,
      canGoForward,
      faviconUrl: this.#faviconDataUrl,
      refusedDownload: this.#refusedDownload,
    }
  }

  /** Tells the person, until the next document, that a file was not kept. */
  tellOfDownload(): void {
    this.#refusedDownload = true
    this.#options.changed()
  }

  resolveTarget(target: BrowserTarget): ReferencedElement {
    if ('ref' in target) return this.#options.references.resolve(target.ref, this.id, this.revision)
    return {
      selector: validateSelector(target.selector),
      signature: null,
      description: target.selector,
      consequential: [],
    }
  }

  /** For a target that the page no longer has: forgets it, and returns the error to throw. */
  staleTarget(target: BrowserTarget): BrowserStaleElementError {
    if ('ref' in target) this.#options.references.invalidate(target.ref)
    return new BrowserStaleElementError()
  }

  async #loadIcon(urls: string[]): Promise<void> {
    const url = urls.find(isAllowedBrowserUrl)
    const document = this.#document
    const icon = url && (await loadFavicon(this.page, url))
    if (!icon || document !== this.#document || this.page.destroyed) return
    this.#faviconDataUrl = icon
    this.#options.changed()
  }
}
