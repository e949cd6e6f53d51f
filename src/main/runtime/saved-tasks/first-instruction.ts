import { LOCAL_USER_ID } from '../../../shared/identifiers.ts'
import { messageText } from '../../../shared/tasks/message-parts.ts'
import { type DbHandle, listMessages } from '../../db/index.ts'

const MAX_INSTRUCTION_LENGTH = 200_000

/** The first text that the person wrote in a task. Messages of nothing but attachments are passed over. */
export function firstInstruction(db: DbHandle, conversationId: string): string | undefined {
  let afterSequence: number | undefined = 0
  while (afterSequence !== undefined) {
    const page = listMessages(db, conversationId, { afterSequence })
    for (const { authorId, parts } of page) {
      const text = authorId === LOCAL_USER_ID && messageText(parts).trim()
      if (text) return text.slice(0, MAX_INSTRUCTION_LENGTH)
    }
    afterSequence = page.at(-1)?.sequence
  }
  return undefined
}
