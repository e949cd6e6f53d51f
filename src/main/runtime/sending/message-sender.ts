import { RpcCallError, RpcError } from '../../../shared/daemon/rpc.ts'
import { errMessage } from '../../../shared/err-message.ts'
import type { MessagePart } from '../../../shared/tasks/message-parts.ts'
import type { SendReceipt } from '../../../shared/tasks/tasks.ts'
import {
  clearQueuedTurns,
  countQueuedTurns,
  deleteQueuedTurn,
  endRest,
  enqueueQueuedTurn,
  getConversation,
  listQueuedTurns,
  putToRest,
  type QueuedTurn,
  setConversationArchived,
  type ThreadRecord,
  threadForConversation,
} from '../../db/index.ts'
import type { Continuation, OutgoingMessage } from '../../ipc/services.ts'
import type { Approvals } from '../approvals/approvals.ts'
import type { ModelAccess } from '../model/model-access.ts'
import { attempt, log } from '../threads/logging.ts'
import { assertWritable, conflict } from '../threads/refusals.ts'
import { ArrivalOrder } from './arrival-order.ts'
import { QueueDrainer } from './queue-drainer.ts'
import { type TurnRequest, TurnStarter, type TurnStarterOptions } from './turn-starter.ts'

export interface MessageSenderOptions extends TurnStarterOptions {
  approvals: Approvals
  model: ModelAccess
  /** Throws for a working folder in which no turn may start. */
  checkWorkspace: (cwd: string) => Promise<void>
  /** Throws when a message names a file that is not the task's own, or too much. */
  checkAttachments: (conversationId: string, parts: MessagePart[]) => Promise<void>
}

interface Interruption {
  /** The person has stopped the task: it rests until they go on there. */
  byPerson?: boolean
  /** The person archives this task, which is the one to stop or its leader: it rests until they go on there. */
  archivedWith?: string
  /** Its leader is stopped, deleted or at a limit of its Mission. */
  withLeader?: boolean
}

/**
 * What the agent reads of an action when the person has written a message while its card was open. The timeline shows the
 * beginning.
 */
const ANSWERED_IN_WORDS =
  'This has not run, since a message from the person came first. It was not refused: read the message, and ask again if the action is still needed. Only a button on the card can allow it: if the message says "yes", tell them so as you ask again.'

/** The way in for every message: it starts a turn, joins the running one, or waits in the thread's durable queue. */
export class MessageSender {
  readonly #options: MessageSenderOptions
  readonly #order = new ArrivalOrder()
  readonly #starter: TurnStarter
  readonly #drainer: QueueDrainer

  constructor(options: MessageSenderOptions) {
    this.#options = options
    this.#starter = new TurnStarter(options)
    this.#drainer = new QueueDrainer({ ...options, starter: this.#starter })
  }

  send(message: OutgoingMessage): Promise<SendReceipt> {
    const { conversationId, source } = message
    return this.#order.run(
      conversationId,
      async () => {
        const thread = await this.#check(message)
        if (source === 'manager' && this.#isArchived(conversationId))
          throw conflict('The person has archived this task. Only they can take it up again.')
        await this.#options.checkAttachments(conversationId, message.parts)
        return thread
      },
      thread => {
        if (source !== 'manager') this.#takeUp(thread, conversationId)
        if (message.replaceFromTurnId) return this.#retry(thread, message)
        return this.#hasToWait(thread, source)
          ? this.#queue(thread.id, message)
          : this.#start(thread, message)
      },
    )
  }

  /** Takes the latest turn's request up again where the work on it stopped. */
  continue(continuation: Continuation): Promise<SendReceipt> {
    return this.#order.run(
      continuation.conversationId,
      () => this.#check(continuation),
      thread => {
        this.#takeUp(thread, continuation.conversationId)
        return this.#retry(thread, continuation)
      },
    )
  }

  /**
   * Stops a task: its queue, its cards and its turn. A message sent before it is stopped too. Of an archived task the
   * queue stays, and of one at rest when only its leader is stopped: nothing that was written there is lost.
   */
  interrupt(
    conversationId: string,
    { byPerson = false, archivedWith, withLeader = false }: Interruption = {},
  ): Promise<{ quiescedInMs: number }> {
    const { db, link, threads, events, approvals, model } = this.#options
    return this.#order.run(
      conversationId,
      // Also without a daemon: what is live or queued would go on with the next one.
      () => link.ready().catch(() => {}),
      async () => {
        // After what was written before, and before the stop, which takes a moment: a message that comes meanwhile brings
        // the task back.
        if (archivedWith === conversationId) setConversationArchived(db, conversationId, true)
        const thread = threadForConversation(db, conversationId)
        if (!thread) return { quiescedInMs: 0 }
        const threadId = thread.id
        // The daemon will say so too, but what works for the turn must not begin anything in the meantime.
        if (threads.statusOf(threadId) === 'running') threads.setStatus(threadId, 'interrupting')
        const isResting = thread.restsWith !== null
        const restsWith = byPerson ? conversationId : archivedWith
        // A leader that is archived changes nothing for a task that rests already. A write that fails must not keep the
        // agent at work.
        if (restsWith && (restsWith === conversationId || !isResting))
          attempt('task.rest_failed', () => putToRest(db, threadId, restsWith), { threadId })
        // Before the cards are closed: a Mission that still counted as live would then go on.
        events.raise('taskStopped', { conversationId, threadId, archivedWith })
        attempt(
          'queue.clear_failed',
          () => {
            const isKept = archivedWith || this.#isArchived(conversationId) || (withLeader && isResting)
            if (!isKept) clearQueuedTurns(db, threadId)
          },
          { threadId },
        )
        model.proxy.cancelThread(threadId)
        // Before the cards are closed: so the daemon knows that what they are about has not run.
        const quiesced = link.client.connected
          ? link.client.request('turn/interrupt', { threadId })
          : { quiescedInMs: 0 }
        const reason = archivedWith ? 'This task was archived.' : 'The task was stopped.'
        attempt('approval.close_failed', () => approvals.closeCards(threadId, reason), { threadId })
        return quiesced
      },
    )
  }

  async #check({ conversationId }: Pick<OutgoingMessage, 'conversationId'>): Promise<ThreadRecord> {
    const { db, link, checkWorkspace } = this.#options
    assertWritable(db)
    await link.ready()
    const thread = threadForConversation(db, conversationId)
    if (!thread) throw new Error('This task has no execution thread.')
    await checkWorkspace(thread.cwd)
    return thread
  }

  /** The person goes on in a task. That ends its rest, and that of the specialists that were archived with it. */
  #takeUp({ id }: ThreadRecord, conversationId: string): void {
    const { db } = this.#options
    attempt('task.take_up_failed', () => {
      if (this.#isArchived(conversationId)) setConversationArchived(db, conversationId, false)
      for (const threadId of endRest(db, id, conversationId)) this.#drainer.scheduleQueueDrain(threadId)
    })
  }

  #isArchived(conversationId: string): boolean {
    return getConversation(this.#options.db, conversationId)?.archivedAt != null
  }

  /** In a free thread the person's message waits only for their own: others may have queued theirs while it rested. */
  #hasToWait({ id, restsWith }: ThreadRecord, source: OutgoingMessage['source']): boolean {
    const { db, threads } = this.#options
    if (threads.isBusy(id)) return true
    if (source === 'manager') return restsWith !== null || countQueuedTurns(db, id) > 0
    return listQueuedTurns(db, id, 200).some(queued => queued.source === 'human')
  }

  /** Goes before whatever waits in the queue: that was written to follow the latest turn. */
  async #retry(thread: ThreadRecord, request: TurnRequest): Promise<SendReceipt> {
    if (this.#options.threads.isBusy(thread.id))
      throw conflict('Wait for the current turn to finish before retrying.')
    try {
      return await this.#start(thread, request)
    } catch (error) {
      if (!(error instanceof RpcCallError && error.code === RpcError.InvalidParams)) throw error
      throw conflict(
        'That retry target is no longer the latest turn. Review the current task before retrying.',
      )
    }
  }

  async #start(thread: ThreadRecord, request: TurnRequest): Promise<SendReceipt> {
    try {
      const turn = await this.#starter.start(thread, request)
      return { kind: 'started', turnId: turn.id, threadId: thread.id }
    } finally {
      // No turn runs whose end would start what was queued meanwhile.
      if (!this.#options.threads.isBusy(thread.id)) this.#drainer.scheduleQueueDrain(thread.id)
    }
  }

  async #queue(threadId: string, message: OutgoingMessage): Promise<SendReceipt> {
    const { db, threads } = this.#options
    const isNext = countQueuedTurns(db, threadId) === 0
    // Also a message that is steered is queued first, so that it outlives a kill meanwhile.
    const { item, position } = enqueueQueuedTurn(db, { ...message, threadId })
    if (!threads.isBusy(threadId)) this.#drainer.scheduleQueueDrain(threadId)
    const turnId = isNext && item.source === 'human' && (await this.#steer(item))
    return turnId
      ? { kind: 'steered', turnId, threadId }
      : { kind: 'queued', queueId: item.id, position, threadId }
  }

  /** Offers a queued message to the running turn, and returns that turn's id if it was taken. */
  async #steer({ id, threadId, clientMessageId, parts }: QueuedTurn): Promise<string | undefined> {
    const { db, link, threads, approvals } = this.#options
    const expectedTurnId = link.activeTurnId(threadId)
    if (!expectedTurnId || threads.statusOf(threadId) !== 'running') return undefined
    try {
      const steering = { threadId, expectedTurnId, clientMessageId, input: parts }
      if (!(await link.client.request('turn/steer', steering)).accepted) return undefined
      // While a card is open the agent reads nothing.
      approvals.bridge.denyUntilRead(threadId, ANSWERED_IN_WORDS)
      deleteQueuedTurn(db, id)
      return expectedTurnId
    } catch (error) {
      log.warn('turn.steer_deferred', { threadId, message: errMessage(error) })
      return undefined
    }
  }
}
