import type { Outside, Window } from '../../../platform/contract.ts'
import type { ApprovalBridge } from '../../agent/approvals/approval-bridge.ts'
import type { BrowserService } from '../../browser/index.ts'
import { appendAudit, type DbHandle } from '../../db/index.ts'
import type { Services } from '../../ipc/services.ts'
import { attempt } from '../threads/logging.ts'
import type { TaskEvents } from '../threads/task-events.ts'
import type { ThreadRegistry } from '../threads/thread-registry.ts'

export interface BrowserFacadeOptions {
  db: DbHandle
  browser: BrowserService
  approvalBridge: Pick<ApprovalBridge, 'denyThreadPending'>
  threads: Pick<ThreadRegistry, 'conversationForThread' | 'marksOf' | 'setAwaitsHandBack'>
  events: Pick<TaskEvents, 'raise'>
  outside: Pick<Outside, 'openUrl'>
  window: () => Window | undefined
}

/** What the person does with a task's browser, through its pane. */
export function browserFacade(options: BrowserFacadeOptions): Services['browser'] {
  const { db, browser, approvalBridge, threads, events, outside, window } = options
  /** The tasks whose pane shows, each with the function that stops watching the interface for it. */
  const shown = new Map<string, (() => void) | undefined>()

  async function connect(threadId: string) {
    // A call that was on its way while the task was deleted would make a profile that nothing ever removes.
    if (!threads.conversationForThread(threadId))
      throw new Error('The task owning this browser no longer exists.')
    return browser.connect(threadId)
  }

  function hide(threadId: string) {
    shown.get(threadId)?.()
    shown.delete(threadId)
    return browser.connectionState(threadId) && browser.setVisible(threadId, false)
  }

  async function show(threadId: string) {
    shown.get(threadId)?.()
    // An interface that is loaded anew has lost its pane without saying so.
    shown.set(
      threadId,
      window()?.page.once('arrived', () => hide(threadId)),
    )
    await connect(threadId)
    // The pane may have closed while the browser started.
    return browser.setVisible(threadId, shown.has(threadId))
  }

  return {
    // The person is to find the browser that the agent has handed over, also after a relaunch.
    state: async ({ threadId }) =>
      threads.marksOf(threadId).awaitsHandBack ? connect(threadId) : browser.connectionState(threadId),
    onEvent: ({ threadId }, listener) => browser.onStateChanged(threadId, listener),
    async grant({ threadId }) {
      const { control } = await connect(threadId)
      if (control !== 'agent') browser.setControl(threadId, 'agent', 'human')
      if (control === 'takeover') {
        threads.setAwaitsHandBack(threadId, false)
        events.raise('browserHandedBack', { threadId })
      }
      return connect(threadId)
    },
    async release({ threadId }) {
      const state = browser.setControl(threadId, 'human', 'human')
      approvalBridge.denyThreadPending(threadId, 'You took the browser.')
      return state
    },
    async act({ threadId, action }) {
      await connect(threadId)
      return browser.perform(threadId, 'human', action)
    },
    stop: async ({ threadId }) => browser.stop(threadId),
    find: ({ threadId, ...search }) => browser.find(threadId, search),
    findStop: async ({ threadId }) => browser.findStop(threadId),
    async openExternal({ threadId }) {
      const url = browser.activeUrl(threadId)
      await outside.openUrl(url)
      const subject = new URL(url).origin
      // The page is open either way, so a log that cannot be written must not make this look failed.
      attempt('browser.audit_failed', () =>
        appendAudit(db, {
          actor: 'user',
          kind: 'navigation',
          threadId,
          subject,
          payload: { action: 'openExternal' },
        }),
      )
      return { opened: true }
    },
    setBounds: async ({ threadId, ...bounds }) => browser.setBounds(threadId, bounds),
    setVisible: async ({ threadId, visible }) => (visible ? show(threadId) : hide(threadId)),
    disconnect: ({ threadId }) => browser.disconnect(threadId),
  }
}
