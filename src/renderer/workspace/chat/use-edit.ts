import { useEffect, useState } from 'react'
import type { UserMessageItem } from '../../../shared/daemon/thread-items.ts'
import { removeKey, storageKeyFor, writeString } from '../../foundation/storage/index.ts'
import { type ComposedMessage, composedFrom } from '../composer/composed-message.ts'
import { readDraft } from '../composer/draft.ts'
import type { Attachments } from '../composer/use-attachments.ts'

interface EditRecord {
  turnId: string
  previousAttachments: Attachments['list']
}

/** "Edit & retry": the last message takes the composer's place, and what stood there comes back afterwards. */
export function useEdit(
  conversationId: string,
  attachments: Attachments,
  lastMessage: UserMessageItem | undefined,
) {
  const draftKey = storageKeyFor.composerDraftConversation(conversationId)
  const setAsideKey = storageKeyFor.draftSetAside(conversationId)
  const [record, setRecord] = useState<EditRecord>()
  // Only the latest turn can be replaced, so an edit ends when another turn begins.
  const edit = record?.turnId === lastMessage?.turnId ? record : undefined

  // However the edit ended: sent, cancelled, overtaken by another turn, with the screen, or with the application.
  const { replace } = attachments
  useEffect(() => {
    if (edit) return () => replace(current => [...current, ...edit.previousAttachments])
    const setAside = readDraft(setAsideKey)
    if (setAside) writeString(draftKey, [readDraft(draftKey), setAside].filter(Boolean).join('\n\n'))
    removeKey(setAsideKey)
  }, [edit, draftKey, setAsideKey, replace])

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
      setRecord({ turnId: lastMessage.turnId, previousAttachments: attachments.list })
      writeString(setAsideKey, readDraft(draftKey))
      compose(message)
    },
    cancel(): void {
      if (edit) compose({ text: '', attachments: [] })
      setRecord(undefined)
    },
    close: () => setRecord(undefined),
  }
}
