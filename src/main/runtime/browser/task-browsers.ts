/*
 * Creates the browser service that all tasks share and connects it to the rest of the runtime.
 * What the agent wants to do on a page passes the gate first, and receipts come back to be logged
 * and in part audited. A takeover marks the thread as awaiting its hand-back and stores the page's
 * URL; the service reads both through `handedOver`, and a stop of the task clears the mark again.
 */
import type { Platform } from '../../../platform/contract.ts'
import type { HostRequests } from '../../../shared/daemon/methods.ts'
import type { ApprovalBridge } from '../../agent/approvals/approval-bridge.ts'
import { UNKNOWN_ORIGIN } from '../../agent/approvals/approval-requests.ts'
import { type BrowserReceipt, BrowserService, mainWindowHost } from '../../browser/index.ts'
import { appendAudit, type DbHandle, handOverUrl, setHandOverUrl } from '../../db/index.ts'
import type { ArtifactStore } from '../../documents/artifacts/artifact-store.ts'
import type { WindowRegistry } from '../../windows/index.ts'
import { browserFacade } from '../facades/browser-facade.ts'
import type { CleanUp } from '../tasks/remove-task.ts'
import { log, logPayload } from '../threads/logging.ts'
import type { TaskEvents } from '../threads/task-events.ts'
import type { ThreadRegistry } from '../threads/thread-registry.ts'
import { browserTool } from './browser-tool.ts'
import { MutationGate } from './mutation-gate.ts'

type TakeoverRequest = HostRequests['browser/requestTakeover'][0]

export interface TaskBrowsersOptions {
  db: DbHandle
  platform: Pick<Platform, 'outside' | 'profiles'>
  windowRegistry: WindowRegistry
  approvalBridge: ApprovalBridge
  hasOpenCards: (threadId: string) => boolean
  artifacts: ArtifactStore
  threads: ThreadRegistry
  events: TaskEvents
}

/** Joins the tasks' browsers to the agent, the interface, the approvals and the audit log. A thread's id names one. */
export function taskBrowsers(options: TaskBrowsersOptions) {
  const { db, platform, windowRegistry, approvalBridge, hasOpenCards, artifacts, threads, events } = options
  // A function, so that each use reads the main window of that moment and not the one from when
  // this was set up.
  const window = () => windowRegistry.main
  // The service and the tool must share this one gate: it refuses an action that was not noted in
  // it.
  const gate = new MutationGate({ approvalBridge, threads })
  const browser = new BrowserService({
    profiles: platform.profiles,
    windowRegistry,
    host: mainWindowHost(window),
    authorizeMutation: gate.authorizeBrowserMutation,
    onReceipt,
    // The mark decides, not the stored URL: one left from an earlier takeover counts for nothing
    // once the mark is cleared.
    handedOver: threadId =>
      threads.marksOf(threadId).awaitsHandBack ? { url: handOverUrl(db, threadId) } : undefined,
    isBusy: threadId => threads.isBusy(threadId),
    hasOpenCards,
  })

  events.on('turnEnded', ({ threadId }) => browser.endTurn(threadId))
  events.on('taskStopped', ({ threadId, archivedWith }) => {
    browser.endTurn(threadId)
    if (archivedWith || !threads.marksOf(threadId).awaitsHandBack) return
    // Nothing waits for the browser any more: handing it back must not start the stopped work again.
    threads.setAwaitsHandBack(threadId, false)
    // The task may have no browser connection by now. The mark is cleared all the same, and only
    // the change of control needs one.
    if (browser.connectionState(threadId)) browser.setControl(threadId, 'human', 'human')
  })

  function onReceipt(receipt: BrowserReceipt): void {
    log.info('browser.receipt', logPayload(receipt))
    const { taskId: threadId, actor, effect, status, origin, action } = receipt
    // A click, a failed navigation or a page that the person opened gets no further than the log
    // line above.
    if (actor !== 'agent' || effect !== 'navigation' || status !== 'succeeded') return
    appendAudit(db, {
      actor,
      kind: 'navigation',
      threadId,
      subject: origin ?? UNKNOWN_ORIGIN,
      payload: { action },
    })
  }

  /** The agent needs the person for a sign-in, a code, a human check or a payment. */
  function requestTakeover({ threadId, tabId, reason }: TakeoverRequest): { acknowledged: boolean } {
    // A stop may have crossed the request on its way here.
    const tab = browser.connectionState(threadId)?.tabs.find(({ active }) => active)
    // If the agent asks about tab A while B is active, nothing changes and the request is not
    // acknowledged. The same holds without a connection, where `tab` is undefined.
    if (threads.isStopping(threadId) || tab?.id !== tabId) return { acknowledged: false }
    browser.setControl(threadId, 'takeover', 'human')
    threads.setAwaitsHandBack(threadId, true)
    setHandOverUrl(db, threadId, tab.url)
    // Open cards ask about actions on a page that is now in the person's hands, so they are
    // settled before the takeover is acknowledged.
    approvalBridge.denyThreadPending(threadId, 'The browser was handed to the person.')
    appendAudit(db, { actor: 'agent', kind: 'takeover', threadId, subject: reason, payload: { tabId } })
    return { acknowledged: true }
  }

  /** A deleted task's sign-ins go with it. */
  const clearSessions: CleanUp = async ({ threadIds }) => {
    // The disconnects run side by side. One that fails rejects the whole clean-up, but does not
    // halt the others.
    await Promise.all(threadIds.map(threadId => browser.disconnect(threadId, { clearSession: true })))
    return 0
  }

  return {
    service: browser,
    tool: browserTool({ browser, gate, artifacts, threads }),
    facade: browserFacade({
      db,
      browser,
      approvalBridge,
      threads,
      events,
      window,
      outside: platform.outside,
    }),
    requestTakeover,
    clearSessions,
  }
}
