import type { Notices, Window } from '../../platform/contract.ts'
import { BRAND } from '../../shared/brand.ts'
import { NAVIGATE_CHANNEL } from '../../shared/ipc/page-bridge.ts'
import type { IpcSettings } from '../../shared/settings/settings.ts'

export interface DesktopNotifierOptions {
  notices: Notices
  /** Read at every call, like the window. */
  preferences: () => IpcSettings['notifications']
  window: () => Window | undefined
}

const ENDINGS = { finished: 'finished', failed: 'could not finish', waiting: 'needs you' }

const SAVED_TASKS = '/files/workflows'
const taskPath = (conversationId: string | undefined) => conversationId && `/conversation/${conversationId}`

/** Tells the person outside the window that a task needs them or has ended its work. */
export class DesktopNotifier {
  readonly #options: DesktopNotifierOptions
  #waiting = 0

  constructor(options: DesktopNotifierOptions) {
    this.#options = options
  }

  /** True while the person cannot be looking at the interface. */
  get away(): boolean {
    const window = this.#options.window()
    return !window || window.minimised || !window.visible || !window.focused
  }

  /** Shown also to a person who is looking: the card may belong to another task than the one in front. */
  approvalRequested(conversationId: string | undefined, summary: string): void {
    if (!this.#options.preferences().approvalRequested) return
    this.#notify(`${BRAND.name} needs an answer`, summary, taskPath(conversationId))
  }

  turnCompleted(conversationId: string | undefined, title: string, ending: keyof typeof ENDINGS): void {
    const { turnCompleted, approvalRequested } = this.#options.preferences()
    const isWanted = turnCompleted || (ending === 'waiting' && approvalRequested)
    if (!isWanted || !this.away) return
    this.#notify(`${BRAND.name} ${ENDINGS[ending]}`, title, taskPath(conversationId))
  }

  /** Shown also to a person who is looking: only the Library tells of it, beside the saved task. */
  runNotStarted(title: string, reason: string): void {
    if (this.#options.preferences().turnCompleted)
      this.#notify(`${BRAND.name} could not start “${title}”`, reason, SAVED_TASKS)
  }

  /** How many tasks wait for the person. */
  setWaitingCount(count: number): void {
    if (count === this.#waiting) return
    this.#waiting = count
    this.showWaitingCount()
  }

  /** To be called once the window is there: tasks of an earlier run can wait before it is. */
  showWaitingCount(): void {
    const { notices, window } = this.#options
    const count = this.#waiting
    notices.setBadge(count ? String(count) : '')
    window()?.setTitle(count ? `${BRAND.name} (${count})` : BRAND.name)
  }

  #notify(title: string, body: string, path: string | undefined): void {
    const { notices, preferences } = this.#options
    if (!notices.supported) return
    notices.show({
      title,
      body,
      silent: !preferences().sound,
      ...(path && { onClick: () => this.#open(path) }),
    })
  }

  #open(path: string): void {
    const window = this.#options.window()
    if (!window) return
    if (window.minimised) window.restore()
    window.show()
    window.focus()
    window.page.send(NAVIGATE_CHANNEL, { path })
  }
}
