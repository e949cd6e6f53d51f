import { RpcCallError, RpcError } from '../../../shared/daemon/rpc.ts'
import { errMessage } from '../../../shared/err-message.ts'
import {
  type DbHandle,
  deleteQueuedTurn,
  getThread,
  listQueuedThreadIds,
  peekQueuedTurn,
} from '../../db/index.ts'
import type { DaemonLink } from '../daemon/daemon-link.ts'
import { log } from '../threads/logging.ts'
import type { TaskEvents } from '../threads/task-events.ts'
import { requireThread } from '../threads/thread-records.ts'
import type { ThreadRegistry } from '../threads/thread-registry.ts'
import type { TurnStarter } from './turn-starter.ts'

/** Lets triggers that come together, such as a turn's end and a new message, make one drain. */
const DRAIN_DELAY_MS = 40

export interface QueueDrainerOptions {
  db: DbHandle
  link: DaemonLink
  threads: ThreadRegistry
  events: TaskEvents
  starter: TurnStarter
  /** Throws for a working folder in which no turn may start. */
  checkWorkspace: (cwd: string) => Promise<void>
}

/**
 * Starts the oldest queued message of a thread whenever the thread turns idle, unless its task rests. A row is deleted
 * only once the daemon has answered for it, and the daemon starts no message twice: so a kill at any moment loses none
 * and doubles none.
 */
export class QueueDrainer {
  readonly #options: QueueDrainerOptions
  readonly #scheduledQueueDrains = new Set<string>()
  readonly #drainingQueues = new Set<string>()

  constructor(options: QueueDrainerOptions) {
    this.#options = options
    const { db, link, events } = options
    events.on('messageQueued', ({ threadId }) => this.scheduleQueueDrain(threadId))
    // Not after a failed turn: what waits behind it waits until somebody goes on there, or the next daemon starts.
    events.on(
      'statusChanged',
      ({ threadId, status }) => status === 'idle' && this.scheduleQueueDrain(threadId),
    )
    link.onReady(() => {
      for (const threadId of listQueuedThreadIds(db)) this.scheduleQueueDrain(threadId)
    })
  }

  scheduleQueueDrain(threadId: string): void {
    if (this.#scheduledQueueDrains.has(threadId)) return
    this.#scheduledQueueDrains.add(threadId)
    setTimeout(() => {
      this.#scheduledQueueDrains.delete(threadId)
      void this.#drainQueuedTurn(threadId)
    }, DRAIN_DELAY_MS)
  }

  async #drainQueuedTurn(threadId: string): Promise<void> {
    if (this.#drainingQueues.has(threadId) || this.#options.link.isStopping) return
    this.#drainingQueues.add(threadId)
    try {
      await this.#startOldest(threadId)
    } catch (error) {
      // The message stays first in line for the next trigger.
      log.warn('queue.drain_failed', { threadId, message: errMessage(error) })
    } finally {
      this.#drainingQueues.delete(threadId)
    }
  }

  async #startOldest(threadId: string): Promise<void> {
    const { db, link, threads, events, starter, checkWorkspace } = this.#options
    const mayStart = () => !threads.isBusy(threadId) && getThread(db, threadId)?.restsWith === null
    const oldest = () => (mayStart() ? peekQueuedTurn(db, threadId) : undefined)
    if (db.readOnly || !oldest()) return
    const thread = requireThread(db, threadId)
    await checkWorkspace(thread.cwd).catch(error => {
      events.raise('folderRefused', { threadId, reason: error.message })
      throw error
    })
    await link.ready()
    // Read again: a task that was stopped during the waits must not start anew.
    const message = oldest()
    if (!message) return
    const turn = await starter.start(thread, message).catch(error => {
      // A lost link and a turn that still runs are temporary, and the end of either triggers another drain.
      const isRefusal = error instanceof RpcCallError && error.code !== RpcError.TurnAlreadyRunning
      if (isRefusal && link.client.connected && !link.isStopping)
        events.raise('queuedTurnRefused', { queued: message, reason: error.message })
      throw error
    })
    deleteQueuedTurn(db, message.id)
    // The daemon had the message already, so no turn's end will tell that the thread is free.
    if (turn.status !== 'running') events.raise('statusChanged', { threadId, status: 'idle' })
  }
}
