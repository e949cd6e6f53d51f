/*
 * Serves the threads of a task: reading them, sending to them, and keeping track of whether the
 * person is there. Attendance lives in the database, the approvals and the daemon, and one local
 * function updates them in that order. Sending, continuing and two task events feed it through a
 * gate that skips needless changes. Messages and interrupts go to the sender, details come from
 * the transcripts and live items from the streams.
 */
import { errMessage } from '../../../shared/err-message.ts'
import type { QueuedMessage } from '../../../shared/tasks/tasks.ts'
import {
  type DbHandle,
  getThread,
  listQueuedTurns,
  listThreads,
  type QueuedTurn,
  setThreadAttended,
  type ThreadRecord,
  threadForConversation,
} from '../../db/index.ts'
import type { ThreadsService } from '../../ipc/services.ts'
import type { Approvals } from '../approvals/approvals.ts'
import type { DaemonLink } from '../daemon/daemon-link.ts'
import { isContinuation } from '../missions/checkpoints.ts'
import type { MessageSender } from '../sending/message-sender.ts'
import type { ExecutionStreams } from '../threads/execution-streams.ts'
import { log } from '../threads/logging.ts'
import { assertWritable } from '../threads/refusals.ts'
import type { TaskEvents } from '../threads/task-events.ts'
import { requireThread, toThreadSummary } from '../threads/thread-records.ts'
import type { ThreadRegistry } from '../threads/thread-registry.ts'
import type { Transcripts } from '../transcripts/transcripts.ts'
import { pageOf, updatedBefore } from './paging.ts'

export interface ThreadsFacadeOptions {
  db: DbHandle
  link: DaemonLink
  threads: ThreadRegistry
  approvals: Approvals
  sender: MessageSender
  transcripts: Transcripts
  streams: ExecutionStreams
  events: TaskEvents
  attendedByDefault: () => boolean
}

/** The work inside a task: its messages, its queue and its turns. */
export function threadsFacade(options: ThreadsFacadeOptions): ThreadsService {
  const { db, link, threads, approvals, sender, transcripts, streams, events } = options

  function setAttended(threadId: string, attended: boolean): Promise<unknown> {
    // Written first, because the approvals are synced for this thread right after. If the daemon
    // then refuses, the promise rejects but the stored flag stays changed.
    setThreadAttended(db, threadId, attended)
    // Before the daemon is asked: trust for a whole task ends with the stored flag, whatever the daemon answers.
    approvals.syncApprovalContext(threadId)
    return link.request('thread/settings/update', { threadId, attended })
  }

  /**
   * Whoever writes in a task that ran unattended, answers it, or hands its browser back is there from then on. Not
   * awaited: messages must keep their order.
   */
  function noteAttended(thread: ThreadRecord | undefined, attended = true): void {
    // Comparing with the stored flag spares the daemon a request for every message: only the first
    // one in an unattended task gets through. A conversation without a thread has nothing to mark,
    // and a read-only database could not store it.
    if (!thread || thread.attended === attended || db.readOnly) return
    // The default holds back only the turn to attended. With attendedByDefault false, writing in
    // an unattended task leaves it so, while a change to unattended still goes through.
    if (attended && !options.attendedByDefault()) return
    setAttended(thread.id, attended).catch(error =>
      log.warn('thread.attend_failed', { threadId: thread.id, message: errMessage(error) }),
    )
  }

  // Both subscriptions are made when the facade is built and are not given up here. Building it
  // twice on the same events would handle each of them twice.
  events.on('attendanceChanged', ({ threadId, attended }) => noteAttended(getThread(db, threadId), attended))
  events.on('browserHandedBack', ({ threadId }) => noteAttended(getThread(db, threadId)))

  return {
    async list({ cursor, ...filter }) {
      const rows = listThreads(db, { ...filter, updatedBefore: updatedBefore(cursor) })
      // Rows come with the latest update first, and pageOf takes the cursor from the row at the
      // limit, so the query and this call must use the same limit.
      return pageOf(rows, filter.limit, row => toThreadSummary(row, threads))
    },
    get: ({ threadId }) => transcripts.threadDetail(threadId),
    items: async ({ threadId, limit }) => ({
      items: await transcripts.items(threadId, limit),
      nextCursor: null,
    }),
    queue: async ({ threadId, limit }) => ({
      // A Mission goes on by itself, though after sleep only once the network is back.
      items: listQueuedTurns(db, threadId, limit)
        .filter(({ parts }) => !isContinuation(parts))
        .map(toQueuedMessage),
    }),
    async updateSettings({ threadId, ...requested }) {
      const stored = toThreadSummary(requireThread(db, threadId), threads)
      // Fields left out take their stored values, so sending the present tier or effort again is
      // accepted. Instructions have no stored value to compare with here and are refused whenever
      // they are given.
      const { tier = stored.tier, effort = stored.effort, developerInstructions } = requested
      if (tier !== stored.tier || effort !== stored.effort || developerInstructions !== undefined)
        throw new Error(
          'The model and instructions are fixed for this task. Start a new task to change them.',
        )
      // Past the check above, tier and effort equal the stored ones: the request repeats them to
      // the daemon and changes neither.
      await link.request('thread/settings/update', { threadId, tier, effort })
      approvals.syncApprovalContext(threadId)
      return transcripts.threadDetail(threadId)
    },
    async setAttended({ threadId, attended }) {
      assertWritable(db)
      // Awaited here, unlike in noteAttended, because the person asked for this change and should
      // learn when the daemon refuses it. The default is not consulted either: an explicit choice
      // counts as it is.
      await setAttended(threadId, attended)
      return transcripts.threadDetail(threadId)
    },
    async send(message) {
      // A message whose source is manager is no sign of the person's presence, so it leaves
      // attendance alone. For the others the flag is dealt with before the message is handed to
      // the sender.
      if (message.source !== 'manager') noteAttended(threadForConversation(db, message.conversationId))
      return sender.send(message)
    },
    async continue(continuation) {
      noteAttended(threadForConversation(db, continuation.conversationId))
      return sender.continue(continuation)
    },
    // The byPerson mark sets this stop apart from the one that archiving sends through the same
    // method.
    interrupt: ({ conversationId }) => sender.interrupt(conversationId, { byPerson: true }),
    undoChange: change => link.request('fileChange/undo', change),
    onItem: (threadId, listener) => streams.onThread(threadId, listener),
  }
}

/**
 * Fields are named one by one, so whatever else a queued turn's record holds does not reach the
 * interface.
 */
const toQueuedMessage = ({
  id,
  conversationId,
  threadId,
  parts,
  source,
  createdAt,
}: QueuedTurn): QueuedMessage => ({
  id,
  conversationId,
  threadId,
  parts,
  source,
  createdAt,
})
