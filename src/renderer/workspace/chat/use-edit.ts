import { useEffect, useState } from 'react'
import type { UserMessageItem } from '../../../shared/daemon/thread-items.ts'
import { writeString } from '../../foundation/storage/index.ts'
import { type ComposedMessage, composedFrom } from '../composer/composed-message.ts'
import { readDraft } from '../composer/draft.ts'
import type { Attachments } from '../composer/use-attachments.ts'

interface EditRecord {
  turnId: string
  previousDraft: string
  previousAttachments: Attachments['list']
}

/** "Edit & retry": the last message takes the composer's place, and what stood there comes back afterwards. */
export function useEdit(
  draftKey: string,
  attachments: Attachments,
  lastMessage: UserMessageItem | undefined,
) {
  const [record, setRecord] = useState<EditRecord>()
  // Only the latest turn can be replaced, so an edit ends when another turn begins.
  const edit = record?.turnId === lastMessage?.turnId ? record : undefined

  // However the edit ends: sent, cancelled, overtaken by another turn, or with the screen.
  const { replace } = attachments
  useEffect(() => {
    if (!edit) return
    return () => {
      writeString(draftKey, [readDraft(draftKey), edit.previousDraft].filter(Boolean).join('\n\n'))
      replace(current => [...current, ...edit.previousAttachments])
    }
  }, [edit, draftKey, replace])

  function compose(message: ComposedMessage): void {
    writeString(draftKey, message.text)
    attachments.replace(message.attachments)
  }

  return {
    /** The turn whose message is being edited. */
    turnId: edit?.turnId,
    begin(): void {
      if (edit || !lastMessage) return
      const message = composedFrom(lastMessage.parts)
      if (!message.text && message.attachments.length === 0) return
      setRecord({
        turnId: lastMessage.turnId,
        previousDraft: readDraft(draftKey),
        previousAttachments: attachments.list,
      })
      compose(message)
    },
    cancel(): void {
      if (edit) compose({ text: '', attachments: [] })
      setRecord(undefined)
    },
    close: () => setRecord(undefined),
  }
}
