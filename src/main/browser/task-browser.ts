import type { PlatformError, Profile, View } from '../../platform/contract.ts'
import type { BrowserState } from '../../shared/browser.ts'
import { Control, taskDisconnected } from './control.ts'
import { ElementReferenceStore } from './element-references.ts'
import { BrowserServiceError } from './errors.ts'
import { type BrowserHost, Pane } from './pane.ts'
import { Tab } from './tab.ts'

export interface TaskBrowserOptions {
  taskId: string
  profile: Profile
  host: BrowserHost
  /** Before the view loads anything. */
  viewMade(view: View): void
  /** What `describe` returns has changed. */
  changed(): void
  /** The web engine has crashed or been killed, and all tabs with it. */
  lost(): void
}

/** The browser of one task: its tabs, who controls them, and where they show. It always has at least one tab. */
export class TaskBrowser {
  readonly taskId: string
  readonly control = new Control()
  readonly references = new ElementReferenceStore()
  readonly pane: Pane
  /** A page began a download, which was not kept, and the agent has not been told. */
  untoldDownload = false

  readonly #options: TaskBrowserOptions
  /** In the order of their creation. */
  readonly #tabs = new Map<string, Tab>()
  #activeTabId = ''
  #queue: Promise<unknown> = Promise.resolve()
  #openingPopUp = false
  #inUse = false

  constructor(options: TaskBrowserOptions) {
    this.#options = options
    this.taskId = options.taskId
    this.pane = new Pane(options.host)
  }

  get activeTab(): Tab {
    const tab = this.#tabs.get(this.#activeTabId)
    if (!tab) throw new BrowserServiceError('TAB_NOT_FOUND', 'The task has no active browser tab.')
    return tab
  }

  tab(id: string): Tab {
    const tab = this.#tabs.get(id)
    if (!tab) throw new BrowserServiceError('TAB_NOT_FOUND', 'Browser tab was not found.')
    return tab
  }

  describe(): BrowserState {
    return {
      taskId: this.taskId,
      partition: this.#options.profile.partition,
      control: this.control.value,
      activeTabId: this.#activeTabId,
      tabs: [...this.#tabs.values()].map(tab => tab.describe(tab.id === this.#activeTabId)),
    }
  }

  /** Runs work once all that was enqueued before has ended, well or not. */
  enqueue<T>(work: () => Promise<T>): Promise<T> {
    const outcome = this.#queue.then(work)
    this.#queue = Promise.allSettled([outcome])
    return outcome
  }

  /** While they are in use, the pages stay awake also where nobody sees them. */
  setInUse(inUse: boolean): void {
    this.#inUse = inUse
    for (const { view } of this.#tabs.values()) view.setInUse(inUse)
  }

  /** Opens a blank tab and makes it the active one. */
  async openTab(): Promise<Tab> {
    const previous = this.#tabs.get(this.#activeTabId)
    const tab = await this.#createTab()
    try {
      this.activateTab(tab)
      return tab
    } catch (error) {
      this.#destroyTab(tab)
      if (previous) this.activateTab(previous)
      throw error
    }
  }

  activateTab(tab: Tab): void {
    this.#activeTabId = tab.id
    this.pane.setView(tab.view)
    this.#changed()
  }

  async closeTab(tab: Tab): Promise<void> {
    // Its successor comes first, so that no reader ever finds the browser without an active tab.
    if (tab.id === this.#activeTabId) {
      const oldest = [...this.#tabs.values()].find(other => other !== tab)
      this.activateTab(oldest ?? (await this.#createTab()))
    }
    this.#destroyTab(tab)
    this.#changed()
  }

  /** Ends the web engine; what the sites have stored stays. Actions that still run fail at their next check. */
  close(): Promise<void> {
    this.control.closed = true
    this.pane.setView(undefined)
    this.#tabs.clear()
    this.#activeTabId = ''
    return this.#options.profile.close()
  }

  async #createTab(): Promise<Tab> {
    const { profile, viewMade, lost } = this.#options
    const view = await profile.newView()
    if (this.control.closed) throw taskDisconnected()
    viewMade(view)
    view.setInUse(this.#inUse)
    const tab: Tab = new Tab(view, {
      references: this.references,
      changed: () => this.#changed(),
      popUp: url => void this.#openPopUp(url, tab),
    })
    this.#tabs.set(tab.id, tab)
    tab.page.on('gone', ({ reason }) => reason === 'engine-gone' && lost())
    tab.page.on('download-refused', () => {
      this.untoldDownload = true
    })
    tab.page.on('destroyed', () => {
      if (!this.#tabs.has(tab.id)) return
      // The page has closed itself. If no tab can be made in its place, the engine is on its way out.
      const closing = this.closeTab(tab).catch(lost)
      // The next action must find that other tab.
      void this.enqueue(() => closing)
    })
    return tab
  }

  #destroyTab(tab: Tab): void {
    this.#tabs.delete(tab.id)
    this.references.clearTab(tab.id)
    tab.page.close()
  }

  async #openPopUp(url: string, opener: Tab): Promise<void> {
    // One at a time: a page that calls `window.open` in a loop would otherwise start a process for each call.
    if (this.control.value === 'agent' || this.#openingPopUp) return
    this.#openingPopUp = true
    // Nobody waits for a pop-up: one that cannot open is dropped, and a failed load shows in its tab.
    const tab = await this.openTab().catch(() => undefined)
    this.#openingPopUp = false
    tab?.page.load(url).catch((error: PlatformError) => {
      if (error.code !== 'DOWNLOAD' || !this.#tabs.has(opener.id)) return
      opener.tellOfDownload()
      if (tab.id === this.#activeTabId) this.activateTab(opener)
      return this.closeTab(tab)
    })
  }

  #changed(): void {
    if (!this.control.closed) this.#options.changed()
  }
}
