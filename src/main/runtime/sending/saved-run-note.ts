import { LOCAL_USER_ID } from '../../../shared/identifiers.ts'
import { isByPerson, messageText } from '../../../shared/tasks/message-parts.ts'
import { type DbHandle, listMessages, openRunForConversation, requireSavedTask } from '../../db/index.ts'

/**
 * What a run of a saved task is told of itself. It repeats only the first words of the task that it was saved from, so
 * where the person gave more there, it is told to look. The note itself quotes none of that: the agent trusts the note,
 * and a file's name may come from a stranger.
 */
export function savedRunNote(db: DbHandle, conversationId: string): string | undefined {
  const run = openRunForConversation(db, conversationId)
  if (!run) return undefined
  const note = 'This is a run of a saved task.'
  const sourceId = requireSavedTask(db, run.savedTaskId).sourceConversationId
  if (sourceId === null || !hasMoreThanFirstWords(db, sourceId)) return note
  return `${note} It repeats only the first message of task ${sourceId}: read_task shows what the person corrected there and which files they attached. Those are not here.`
}

/** "Try again" writes the same words a second time. */
function hasMoreThanFirstWords(db: DbHandle, conversationId: string): boolean {
  const messages = listMessages(db, conversationId, { afterSequence: 0, limit: 1000 })
    .filter(({ authorId }) => authorId === LOCAL_USER_ID)
    .map(({ parts }) => parts)
  const firstWords = messageText(messages[0] ?? [])
  return messages.some(
    parts =>
      (isByPerson(parts) && messageText(parts) !== firstWords) || parts.some(({ type }) => type !== 'text'),
  )
}
