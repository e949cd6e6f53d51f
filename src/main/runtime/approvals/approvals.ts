import type { TurnRecord } from '../../../shared/daemon/threads.ts'
import type { PresentedApproval } from '../../../shared/tasks/approvals.ts'
import { heldEffectApprovedPrompt, heldEffectDeclinedPrompt } from '../../../shared/tasks/held-effects.ts'
import type { AgentLog } from '../../agent/agent-log.ts'
import { ApprovalBridge } from '../../agent/approvals/approval-bridge.ts'
import type { ApprovalOptions } from '../../agent/approvals/approval-options.ts'
import { describeAction } from '../../agent/approvals/displayed-action.ts'
import type { DesktopNotifier } from '../../agent/desktop-notifier.ts'
import {
  type DbHandle,
  deleteQueuedTurn,
  enqueueQueuedTurn,
  getThread,
  listQueuedTurns,
  unattendedThreadIds,
} from '../../db/index.ts'
import type { ApprovalsService } from '../../ipc/services.ts'
import { log } from '../threads/logging.ts'
import type { TaskEvents } from '../threads/task-events.ts'
import { ApprovalCards } from './approval-cards.ts'

export interface ApprovalsOptions extends Pick<ApprovalOptions, 'isStopping'> {
  db: DbHandle
  notifier: DesktopNotifier
  conversationForThread: (threadId: string) => string | undefined
  events: TaskEvents
  log: AgentLog
}

/** Ties the approval bridge to the tasks: their threads, their turns and their queues. */
export class Approvals {
  readonly bridge: ApprovalBridge
  readonly service: ApprovalsService
  readonly #cards: ApprovalCards
  readonly #db: DbHandle
  readonly #events: TaskEvents
  readonly #conversationForThread: ApprovalsOptions['conversationForThread']

  constructor({ db, notifier, conversationForThread, isStopping, events, log }: ApprovalsOptions) {
    this.#db = db
    this.#conversationForThread = conversationForThread
    this.#events = events
    const cards = new ApprovalCards({
      notifier,
      conversationForThread,
      onWaiting: (threadId, waiting) => events.raise('approvalWaiting', { threadId, waiting }),
    })
    this.#cards = cards
    this.bridge = new ApprovalBridge({
      db,
      presenter: cards,
      resume: (card, outcome) => this.#resumeHeldEffect(card, outcome),
      onResumed: (threadId, requestId) => this.#dropResumption(threadId, requestId),
      onHeldClosed: ({ threadId }) => events.raise('heldEffectClosed', { threadId }),
      isStopping,
      log,
    })
    this.service = {
      pending: async () => cards.all(),
      onPendingChanged: listener => cards.onChange(listener),
      respond: async response => this.bridge.resolve(response),
    }
  }

  /** Whether an agent waits for the person's answer. */
  get isAsking(): boolean {
    return this.#cards.all().some(card => !card.held)
  }

  /** Whether the thread has asked for something that the person has not answered yet. */
  hasOpenCards(threadId: string): boolean {
    return this.#cards.all().some(card => card.threadId === threadId)
  }

  /** Brings back what earlier runs left waiting. */
  hydrateApprovalContexts(): void {
    // The others need no context: a thread without one counts as attended.
    for (const threadId of unattendedThreadIds(this.#db)) this.syncApprovalContext(threadId)
    this.bridge.hydrateHolds(threadId => this.#conversationForThread(threadId) !== undefined)
  }

  /** To be called whenever a thread is new or its settings have changed. */
  syncApprovalContext(threadId: string): void {
    const thread = getThread(this.#db, threadId)
    if (thread) this.bridge.setThreadContext(threadId, thread)
  }

  /** Nobody waits any more for what an ended turn had asked, so its cards must not look as if an answer ran anything. */
  endTurn({ threadId, status, endCause }: TurnRecord): void {
    if (status === 'interrupted' && !endCause)
      this.bridge.denyThreadPending(threadId, 'The task was stopped.')
    else this.bridge.holdThreadPending(threadId, 'timeout')
    // "Try again" goes on with the request, and must not ask again for what the person has allowed for it.
    if (status === 'failed') return
    const queued = new Set(listQueuedTurns(this.#db, threadId, 200).map(turn => turn.clientMessageId))
    this.bridge.clearThreadGrants(threadId, requestId => queued.has(requestId))
  }

  /** Takes every card of a thread off the screen, live or held, as refused. */
  closeCards(threadId: string, reason: string): void {
    this.bridge.denyThreadPending(threadId, reason)
    this.bridge.cancelThreadHolds(threadId, reason)
  }

  /** The agent has done what the message that still waits would ask of it: it would do it a second time. */
  #dropResumption(threadId: string, requestId: string): void {
    const queued = listQueuedTurns(this.#db, threadId, 200).find(turn => turn.clientMessageId === requestId)
    if (queued) deleteQueuedTurn(this.#db, queued.id)
  }

  /** Queues what tells the agent of the answer. It has to ask for the action again: nothing old is ever replayed. */
  #resumeHeldEffect(
    { requestId, threadId, action }: PresentedApproval,
    outcome: 'approved' | 'declined',
  ): void {
    const conversationId = this.#conversationForThread(threadId)
    if (!conversationId) return
    this.#events.raise('attendanceChanged', { threadId, attended: true })
    const prompt = outcome === 'approved' ? heldEffectApprovedPrompt : heldEffectDeclinedPrompt
    try {
      enqueueQueuedTurn(this.#db, {
        conversationId,
        threadId,
        // Tells later whether the message still waits, and with it the grant.
        clientMessageId: requestId,
        parts: [{ v: 1, type: 'text', text: prompt(describeAction(action)), origin: `approval_${outcome}` }],
        source: 'manager',
      })
      this.#events.raise('messageQueued', { threadId })
    } catch (error) {
      log.error('approval.resume_failed', error, { threadId })
    }
  }
}
