/*
 * Serves the task list and what the person does to whole tasks. Creating, removing and exporting
 * are handed to functions that take the same options object, which is why its type joins theirs.
 * Changes to a single task mostly end in the local get, which reads the record again, so the
 * answer shows what is stored and not what was asked for. Live events come from the shared
 * streams.
 */
import {
  listConversations,
  searchConversations,
  setConversationArchived,
  setConversationTitle,
  threadIdsOfTree,
} from '../../db/index.ts'
import type { ConversationsService } from '../../ipc/services.ts'
import type { MessageSender } from '../sending/message-sender.ts'
import {
  requireConversation,
  type SummarySources,
  toConversationSummary,
} from '../tasks/conversation-summary.ts'
import { createTask, type TaskCreation } from '../tasks/create-task.ts'
import { removeTask, type TaskRemoval } from '../tasks/remove-task.ts'
import type { ExecutionStreams } from '../threads/execution-streams.ts'
import { assertWritable } from '../threads/refusals.ts'
import { exportTranscript, type TranscriptExport } from '../transcripts/export-transcript.ts'
import { pageOf, updatedBefore } from './paging.ts'

export interface ConversationsFacadeOptions
  extends SummarySources,
    TaskCreation,
    TaskRemoval,
    TranscriptExport {
  streams: ExecutionStreams
  sender: Pick<MessageSender, 'interrupt'>
}

/** Tasks, as the interface lists, makes and deletes them. */
export function conversationsFacade(options: ConversationsFacadeOptions): ConversationsService {
  const { db, threads, sender, transcripts, streams, missionOf } = options
  const get = async (id: string) => toConversationSummary(requireConversation(db, id), options)
  return {
    async list({ cursor, ...filter }) {
      // A missing or unreadable cursor gives undefined, and undefined is what marks the first page
      // further down.
      const before = updatedBefore(cursor)
      const tasks = listConversations(db, { ...filter, updatedBefore: before })
      // The cursor comes from these rows alone, before waiting tasks are added, so the additions
      // cannot shift the next page. With a limit of 50, a 50th row supplies the cursor; with 49
      // rows it is null and the list ends.
      const page = pageOf(tasks, filter.limit, task => toConversationSummary(task, options))
      // However old, a task that waits for the person stands on the first page, and once more on that of its age.
      const waiting =
        before === undefined ? listConversations(db, { ...filter, awaitsPerson: true, limit: 500 }) : []
      // A waiting task that is already among the newest rows is not repeated on this page. The
      // page can exceed the limit: 50 rows and 3 older waiting tasks give 53 items.
      const older = waiting.filter(({ id }) => !tasks.some(task => task.id === id))
      return { ...page, items: [...page.items, ...older.map(task => toConversationSummary(task, options))] }
    },
    search: async ({ query, state, limit }) => searchConversations(db, query, state, limit),
    get,
    async create(input) {
      await createTask(input, options)
      return get(input.id)
    },
    async rename({ conversationId, title }) {
      assertWritable(db)
      setConversationTitle(db, conversationId, title)
      return get(conversationId)
    },
    async archive({ conversationId, archived }) {
      assertWritable(db)
      // Asked before the interrupt, since the threads may no longer be busy after it and the
      // person would not learn that work was stopped. Threads of the whole tree count, not just
      // the task's own.
      const stopped = archived && threadIdsOfTree(db, conversationId).some(id => threads.isBusy(id))
      // Archiving travels with the interrupt as archivedWith, while bringing a task back has
      // nothing to stop and sets the flag directly.
      if (archived) await sender.interrupt(conversationId, { archivedWith: conversationId })
      else setConversationArchived(db, conversationId, false)
      return { ...(await get(conversationId)), stopped }
    },
    exportMarkdown: async ({ conversationId }) => ({
      exported: await exportTranscript(conversationId, options),
    }),
    remove: async ({ conversationId }) => ({ filesRemoved: await removeTask(conversationId, options) }),
    snapshot: conversationId => transcripts.snapshot(conversationId),
    onExecutionEvent(conversationId, listener) {
      const unsubscribe = streams.onConversation(conversationId, listener)
      // The listener may know the Mission from a record that is older, and a snapshot does not hold it.
      const mission = missionOf(conversationId)
      // This call happens before the unsubscribe function is returned, so a listener must not
      // count on having that function during its first event.
      if (mission) listener({ kind: 'mission', conversationId, mission })
      return unsubscribe
    },
  }
}
