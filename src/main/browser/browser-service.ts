import { within } from '../../node/within.ts'
import type { Bounds, Profiles } from '../../platform/contract.ts'
import type {
  BrowserAction,
  BrowserActionResult,
  BrowserActor,
  BrowserControl,
  BrowserFindResult,
  BrowserState,
} from '../../shared/browser.ts'
import { ListenerMap } from '../listener-map.ts'
import type { WindowRegistry } from '../windows/index.ts'
import { type ActionHooks, performNow } from './actions/perform.ts'
import { taskDisconnected } from './control.ts'
import { BrowserServiceError, withoutForeignCode } from './errors.ts'
import type { BrowserHost } from './pane.ts'
import { browserPartitionForTask, isAllowedBrowserUrl } from './policy.ts'
import { TaskBrowser } from './task-browser.ts'

const FIND_TIMEOUT_MS = 5000
/** Each takes some 200 MB. */
const MAX_IDLE_BROWSERS = 8

export interface BrowserServiceOptions extends ActionHooks {
  /** Each refuses all permissions and downloads by itself. */
  profiles: Pick<Profiles, 'open' | 'remove'>
  windowRegistry: Pick<WindowRegistry, 'registerView'>
  host: BrowserHost
  /** Which page the agent has handed to the person, if it waits for them since before this browser was opened. */
  handedOver?: (taskId: string) => { url: string | null } | undefined
  /** Whether a turn of the task's agent is under way, or about to begin. */
  isBusy: (taskId: string) => boolean
  /** Whether the agent has asked for something that the person has not answered yet. */
  hasOpenCards: (taskId: string) => boolean
}

/**
 * Gives every task a web browser of its own, with its own cookies and sign-ins. A browser is a process, started by the
 * first `connect`. The actions of one task run one at a time; `stop` and `find` pass that queue, to reach a page that
 * hangs.
 */
export class BrowserService {
  readonly #options: BrowserServiceOptions
  /** The one that was used last, by the agent or the person, stands last. */
  readonly #tasks = new Map<string, TaskBrowser>()
  /** Kept apart from the tasks: the pane listens before there is a browser, and across a disconnect. */
  readonly #stateListeners = new ListenerMap<BrowserState>()
  /** The last connect or disconnect of each task that has not ended yet. */
  readonly #transitions = new Map<string, Promise<unknown>>()
  #inFlight = 0
  #disposed = false

  constructor(options: BrowserServiceOptions) {
    this.#options = options
  }

  /** Opens the task's browser with one blank tab, unless it is open. */
  async connect(taskId: string): Promise<BrowserState> {
    return this.connectionState(taskId) ?? this.#transition(taskId, () => this.#open(taskId))
  }

  /** Closes the task's browser. `clearSession` also deletes all it ever stored, in earlier launches too. */
  async disconnect(taskId: string, { clearSession = false } = {}): Promise<void> {
    const closing = this.#close(taskId)
    await this.#transition(taskId, async () => {
      // The second one closes what a connect that was under way has opened since.
      await Promise.all([closing, this.#close(taskId)])
      if (clearSession) await this.#options.profiles.remove(browserPartitionForTask(taskId))
    })
  }

  async dispose(): Promise<void> {
    this.#disposed = true
    // A browser that is still starting is not waited for: it sees `#disposed` and closes itself.
    await Promise.all([...this.#tasks.keys()].map(taskId => this.#close(taskId)))
  }

  /** Null for a task without a browser. */
  connectionState(taskId: string): BrowserState | null {
    return this.#tasks.get(taskId)?.describe() ?? null
  }

  /** Returns the function that unsubscribes. */
  onStateChanged(taskId: string, listener: (state: BrowserState) => void): () => void {
    return this.#stateListeners.add(taskId, listener)
  }

  setBounds(taskId: string, bounds: Bounds): BrowserState {
    const browser = this.#browserOf(taskId)
    browser.pane.setBounds(bounds)
    return browser.describe()
  }

  setVisible(taskId: string, visible: boolean): BrowserState {
    const browser = this.#browserOf(taskId)
    browser.pane.setVisible(visible)
    // Also when it is hidden: that may be for a dialog, or because the person has just left it.
    this.#noteUse(browser)
    return browser.describe()
  }

  /** Fails every action of the task that is running, the person's own too. */
  setControl(taskId: string, next: BrowserControl, actor: BrowserActor): BrowserState {
    const browser = this.#browserOf(taskId)
    browser.control.set(next, actor)
    this.#emitState(browser.describe())
    return browser.describe()
  }

  /** The action is queued by the time this returns its promise, so actions run in the order of the calls. */
  async perform(taskId: string, actor: BrowserActor, action: BrowserAction): Promise<BrowserActionResult> {
    const browser = this.#browserOf(taskId)
    const { turn } = browser.control
    this.#inFlight++
    try {
      return await browser.enqueue(() => performNow(browser, actor, action, turn, this.#options))
    } finally {
      this.#inFlight--
    }
  }

  /** What the agent's turn has left in the queue is dropped, and what it has begun ends at its next step. */
  endTurn(taskId: string): void {
    const browser = this.#tasks.get(taskId)
    if (!browser) return
    browser.control.turn++
    browser.setInUse(false)
    this.#noteUse(browser)
    this.#closeIdle(taskId)
  }

  #noteUse(browser: TaskBrowser): void {
    this.#tasks.delete(browser.taskId)
    this.#tasks.set(browser.taskId, browser)
  }

  /** @param ended The task whose turn has just ended, and may still be called busy. */
  #closeIdle(ended: string): void {
    const idle = [...this.#tasks.values()].filter(
      ({ taskId, control, pane }) =>
        control.value === 'agent' && !pane.isVisible && (taskId === ended || !this.#options.isBusy(taskId)),
    )
    // What the person allows on a page can be done only while that page is there, so those that wait for it go last.
    const isAsking = ({ taskId }: TaskBrowser) => Number(this.#options.hasOpenCards(taskId))
    idle.sort((one, other) => isAsking(one) - isAsking(other))
    for (const browser of idle.slice(0, -MAX_IDLE_BROWSERS)) {
      void this.disconnect(browser.taskId)
      this.#emitEnd(browser)
    }
  }

  /** Whether a page has begun a download since this was last asked. None is kept. */
  takeRefusedDownload(taskId: string): boolean {
    const browser = this.#tasks.get(taskId)
    if (!browser?.untoldDownload) return false
    browser.untoldDownload = false
    return true
  }

  /** How many actions are queued or running, over all tasks. */
  activeActionCount(): number {
    return this.#inFlight
  }

  stop(taskId: string): BrowserState {
    const browser = this.#browserOf(taskId)
    void browser.activeTab.page.stop()
    return browser.describe()
  }

  /** `findNext` begins a new search; without it, the current search steps to another match. */
  async find(
    taskId: string,
    { query, forward = true, findNext = false }: { query: string; forward?: boolean; findNext?: boolean },
  ): Promise<BrowserFindResult> {
    const { page } = this.#browserOf(taskId).activeTab
    const text = query.trim()
    if (text === '') {
      throw new BrowserServiceError(
        'INVALID_FIND_QUERY',
        'There is nothing to find — the search text is empty.',
      )
    }
    // A page that hangs, or navigates away, has no matches.
    const found = await within(FIND_TIMEOUT_MS, page.find(text, { forward, begin: findNext })).catch(
      () => null,
    )
    return { matches: found?.matches ?? 0, activeMatchOrdinal: found?.current ?? 0 }
  }

  findStop(taskId: string): void {
    this.#browserOf(taskId).activeTab.page.endFind()
  }

  /** The active page's address, for opening it in the person's own browser. */
  activeUrl(taskId: string): string {
    const { url } = this.#browserOf(taskId).activeTab.page
    if (isAllowedBrowserUrl(url)) return url
    throw new BrowserServiceError('NO_PAGE', 'This browser tab has no page to open yet.')
  }

  #browserOf(taskId: string): TaskBrowser {
    const browser = this.#tasks.get(taskId)
    if (!browser) throw new BrowserServiceError('TASK_NOT_CONNECTED', 'Browser task is not connected.')
    return browser
  }

  /** Starting and ending a browser take time and use the same folder, so those of one task run one after another. */
  #transition<T>(taskId: string, work: () => Promise<T>): Promise<T> {
    const outcome = Promise.resolve(this.#transitions.get(taskId)).then(work)
    const ended = Promise.allSettled([outcome]).then(() => {
      if (this.#transitions.get(taskId) === ended) this.#transitions.delete(taskId)
    })
    this.#transitions.set(taskId, ended)
    return outcome
  }

  async #open(taskId: string): Promise<BrowserState> {
    if (this.#disposed) throw new BrowserServiceError('BROWSER_UNAVAILABLE', 'Browser unavailable: disposed.')
    const opened = this.connectionState(taskId)
    if (opened) return opened
    try {
      const browser = await this.#start(taskId)
      this.#tasks.set(taskId, browser)
      this.#emitState(browser.describe())
      return browser.describe()
    } catch (error) {
      throw withoutForeignCode(error)
    }
  }

  async #start(taskId: string): Promise<TaskBrowser> {
    const { profiles, windowRegistry, host, handedOver } = this.#options
    const isCurrent = () => this.#tasks.get(taskId) === browser
    const browser: TaskBrowser = new TaskBrowser({
      taskId,
      host,
      profile: await profiles.open(browserPartitionForTask(taskId)),
      viewMade: view => windowRegistry.registerView('browser-tab', view),
      changed: () => isCurrent() && this.#emitState(browser.describe()),
      lost: () => {
        if (!isCurrent()) return
        void this.#close(taskId)
        this.#emitEnd(browser)
      },
    })
    const handOver = handedOver?.(taskId)
    if (handOver) browser.control.set('takeover', 'human')
    try {
      const { page } = await browser.openTab()
      if (this.#disposed) throw taskDisconnected()
      // Nobody waits for this load: its failure shows in the tab.
      if (handOver?.url && isAllowedBrowserUrl(handOver.url)) page.load(handOver.url).catch(() => {})
      return browser
    } catch (error) {
      await browser.close()
      throw error
    }
  }

  async #close(taskId: string): Promise<void> {
    const browser = this.#tasks.get(taskId)
    this.#tasks.delete(taskId)
    await browser?.close()
  }

  /** Nobody asked for this end, so the pane is told: a state without tabs. The next use connects anew. */
  #emitEnd(browser: TaskBrowser): void {
    this.#emitState({ ...browser.describe(), control: 'agent' })
  }

  #emitState(state: BrowserState): void {
    this.#stateListeners.call(state.taskId, state)
  }
}
