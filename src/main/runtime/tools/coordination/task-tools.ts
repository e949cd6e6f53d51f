import { setTimeout as sleep } from 'node:timers/promises'
import { LOCAL_USER_ID, MANAGER_CONVERSATION_ID, now } from '../../../../shared/identifiers.ts'
import { isByPerson, isFromTask, messageText } from '../../../../shared/tasks/message-parts.ts'
import {
  countRelayedMessage,
  type DbHandle,
  getThread,
  listMessages,
  type MessageRecord,
  threadForConversation,
} from '../../../db/index.ts'
import { taskOutcome } from '../../delegation/task-outcome.ts'
import { taskExecutionState } from '../../threads/execution-state.ts'
import { requiredString } from '../tool-arguments.ts'
import { dynamicToolResult, type ToolHandlers } from '../tool-call.ts'
import { type Coordination, MAX_MESSAGE_LENGTH, sendAsTask, targetOf } from './coordination.ts'

/** Well within the minute that the daemon waits for a tool's result. */
const MAX_WAIT_MS = 30_000
const POLL_MS = 250
/**
 * How many messages a task takes from turns that another task's message began, until the person goes on there. Two tasks
 * that answer each other would never end. Turns that the person, a Mission or a schedule began may send any number.
 */
const MAX_RELAYED_MESSAGES = 10

const MAX_TASKS = 100
/** Of the messages before these, only the person's are read. */
const NEWEST_MESSAGES = 16
const MAX_EARLIER_MESSAGES = 40
/** In characters. */
const MAX_EXCERPT_LENGTH = 2000
/** The earlier messages share it, so that they leave room for the answer. */
const MAX_EARLIER_LENGTH = 12_000

/** Lets a task look at other tasks, write to them, wait for them and stop them. */
export function taskTools(coordination: Coordination): ToolHandlers {
  const { db, threads, conversations, sender } = coordination
  return {
    async list_tasks() {
      const page = await conversations.list({
        projectId: null,
        includeArchived: false,
        // With the manager and one more, which tells whether any are left out.
        limit: MAX_TASKS + 2,
        cursor: null,
      })
      const tasks = page.items
        .filter(task => task.id !== MANAGER_CONVERSATION_ID)
        .map(task => ({
          task_id: task.id,
          title: task.title,
          status: task.status,
          preview: task.preview.slice(0, 500),
          workspace_path: task.workspacePath,
          queued_messages: task.queuedMessages,
        }))
      const note = 'Only the most recently active tasks are listed.'
      return dynamicToolResult(true, {
        ...(tasks.length > MAX_TASKS && { note }),
        tasks: tasks.slice(0, MAX_TASKS),
      })
    },

    async read_task(call) {
      const task = await conversations.get(targetOf(coordination, call))
      return dynamicToolResult(true, {
        task: {
          task_id: task.id,
          title: task.title,
          status: task.status,
          workspace_path: task.workspacePath,
          queued_messages: task.queuedMessages,
          ...(await taskOutcome(coordination, task.id)),
          recent_messages: recentMessages(db, task.id),
        },
      })
    },

    async message_task(call) {
      const { id, title } = await conversations.get(targetOf(coordination, call))
      const text = requiredString(call.args, 'message', MAX_MESSAGE_LENGTH)
      const threadId = threadForConversation(db, id)?.id ?? ''
      if (threads.isRelaying(call.threadId) && !countRelayedMessage(db, threadId, MAX_RELAYED_MESSAGES))
        throw new Error(
          'Tasks have set each other to work for a while, and the person has not written to that one since. It takes no more messages until they go on there.',
        )
      const receipt = await sendAsTask(coordination, call, { to: id, text })
      const isResting = getThread(db, threadId)?.restsWith != null
      return dynamicToolResult(true, {
        action: receipt.kind,
        task_id: id,
        title,
        receipt,
        ...(isResting && {
          note: 'The person has stopped that task. It gets your message once they go on there: do not wait for it.',
        }),
      })
    },

    async wait_task(call) {
      const id = targetOf(coordination, call)
      const { timeout_ms: wanted } = call.args
      const deadline = now() + Math.min(typeof wanted === 'number' ? wanted : MAX_WAIT_MS, MAX_WAIT_MS)
      const isIdle = () => taskExecutionState(coordination, id).idle
      while (!isIdle() && now() < deadline) await sleep(Math.min(POLL_MS, deadline - now()))
      const action = isIdle() ? 'idle' : 'timed_out'
      const { title, status, queuedMessages } = await conversations.get(id)
      return dynamicToolResult(true, {
        action,
        task_id: id,
        title,
        status,
        queued_messages: queuedMessages,
        ...(await taskOutcome(coordination, id)),
      })
    },

    async stop_task(call) {
      const { id } = await conversations.get(targetOf(coordination, call))
      const { quiescedInMs } = await sender.interrupt(id)
      return dynamicToolResult(true, { action: 'stopped', task_id: id, quiescedInMs })
    },
  }
}

/** The newest, and of those before them what the person wrote: a few steps of the agent would hide what they corrected. */
function recentMessages(db: DbHandle, conversationId: string) {
  const messages = listMessages(db, conversationId, { limit: 1000 })
  const earlier = messages
    .slice(0, -NEWEST_MESSAGES)
    .filter(({ authorId, parts }) => authorId === LOCAL_USER_ID && isByPerson(parts))
    .slice(-MAX_EARLIER_MESSAGES)
  const lengths = earlier.map(({ parts }) => messageText(parts).length)
  // Only the longest give way.
  let most = MAX_EXCERPT_LENGTH
  while (lengths.reduce((total, length) => total + Math.min(length, most), 0) > MAX_EARLIER_LENGTH) most--
  return [
    ...earlier.map(message => excerptOf(message, most)),
    ...messages.slice(-NEWEST_MESSAGES, -1).map(message => excerptOf(message, MAX_EXCERPT_LENGTH)),
    ...messages.slice(-1).map(answer => ({ ...excerptOf(answer, 10_000), ...sourcesOf(answer) })),
  ]
}

function excerptOf({ authorId, parts }: MessageRecord, length: number) {
  const files = parts.flatMap(part => (part.type === 'artifact' ? [part.artifact.name] : []))
  return {
    role: authorId === LOCAL_USER_ID ? 'person' : 'assistant',
    // Else the run of a saved task, which looks here for what the person wants, would take it for theirs.
    ...(isFromTask(parts) && { written_by: 'another task' }),
    text: beginningOf(messageText(parts), length),
    ...(files.length > 0 && { files }),
  }
}

function sourcesOf({ parts }: MessageRecord) {
  const sources = parts.flatMap(part =>
    part.type === 'citation' ? [{ title: part.citation.title, url: part.citation.url }] : [],
  )
  return sources.length > 0 && { sources }
}

const beginningOf = (text: string, length: number): string =>
  text.length > length ? `${text.slice(0, length)}… (${text.length - length} more characters)` : text
