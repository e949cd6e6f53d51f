import type { MissionCheckpointItem } from '../../../shared/daemon/thread-items.ts'
import type { ThreadStatus, TurnRecord } from '../../../shared/daemon/threads.ts'
import type { MissionRun, QueuedTurn } from '../../db/index.ts'
import { ListenerMap, type Unsubscribe } from '../../listener-map.ts'

type OfThread = { threadId: string }
type OfTask = OfThread & { conversationId: string }

export interface TaskEventMap {
  statusChanged: OfThread & { status: ThreadStatus }
  turnStarted: OfThread & { turn: TurnRecord }
  checkpointReported: OfThread & { item: MissionCheckpointItem }
  /**
   * Comes after the turn's approval cards are settled. Not raised for a turn that quitting cut short: whatever it
   * belongs to goes on at the next start.
   */
  turnEnded: OfTask & { turn: TurnRecord }
  /** An answer of the model was paid for. */
  usageCharged: OfThread & { microUsd: number }
  /** The thread begins to wait for the person's answer to a live card, or its last live card is gone. */
  approvalWaiting: OfThread & { waiting: boolean }
  /** The person has written or answered in the thread, or else it takes up a message of a task that nobody attends. */
  attendanceChanged: OfThread & { attended: boolean }
  /** The person has answered an action that was held, or can no longer do so. A message that this led to is queued. */
  heldEffectClosed: OfThread
  /** Somebody has put a message straight into the thread's queue. */
  messageQueued: OfThread
  /** No turn may start in the thread's folder, so what waits in its queue stays there. */
  folderRefused: OfThread & { reason: string }
  /** The daemon would not start the oldest message of a queue. The message is still there. */
  queuedTurnRefused: { queued: QueuedTurn; reason: string }
  /** The person has handed the task's browser back. They may have done nothing of what the agent had asked them for. */
  browserHandedBack: OfThread
  missionEnded: MissionRun
  /**
   * The task is stopped, or about to be deleted: whatever works for it is to end. Its rows are still there. If it was
   * archived, by itself or with its leader, `archivedWith` names the task that was, and the person may go on later.
   */
  taskStopped: OfTask & { archivedWith?: string }
  /** Its task was deleted: what is kept in memory for it can go. */
  threadRemoved: OfThread
}

/**
 * What happens to tasks, for the parts of the main process that keep books of their own on them. The interface has
 * its own stream: see `ExecutionStreams`.
 */
export class TaskEvents {
  readonly #listeners = new ListenerMap<never>()

  on<K extends keyof TaskEventMap>(name: K, listener: (event: TaskEventMap[K]) => void): Unsubscribe {
    return this.#listeners.add(name, listener)
  }

  raise<K extends keyof TaskEventMap>(name: K, event: TaskEventMap[K]): void {
    // `on` keeps each name's listeners to that name's event; the map's type cannot say so.
    this.#listeners.call(name, event as never)
  }
}
