import type { ThreadStream } from '../../conversation/stream/use-thread-stream.ts'
import { COPY } from '../../foundation/copy/index.ts'
import { messageField, returnToMessageField } from '../../foundation/message-field.ts'
import { storageKeyFor, writeString } from '../../foundation/storage/index.ts'
import { composedFrom, partsOf } from '../composer/composed-message.ts'
import { readDraft } from '../composer/draft.ts'
import { useAttachments } from '../composer/use-attachments.ts'
import { useStableActions } from '../use-stable-actions.ts'
import { lastUserMessage } from './last-turn.ts'
import type { TaskHandoff } from './task-handoff.ts'
import { useEdit } from './use-edit.ts'
import { useFirstMessage } from './use-first-message.ts'
import { useSend } from './use-send.ts'

/** Every way in which the person writes to a task. Each send clears only what it used, so nothing written is lost. */
export function useChat(conversationId: string, stream: ThreadStream, onBubble: () => void) {
  const draftKey = storageKeyFor.composerDraftConversation(conversationId)
  const sender = useSend(conversationId, stream, onBubble)
  const showRefusedFiles = (failure?: unknown) => sender.showFailure(failure, COPY.home.attachError)
  const attachments = useAttachments(conversationId, showRefusedFiles)
  const lastMessage = lastUserMessage(stream.snapshot)
  const edit = useEdit(conversationId, attachments, lastMessage)

  async function sendWithAttachments(text: string, replaceFromTurnId?: string): Promise<boolean> {
    const sent = await sender.send(partsOf({ text, attachments: attachments.list }), replaceFromTurnId)
    if (sent) attachments.remove(...attachments.list.map(({ id }) => id))
    return sent
  }

  const actions = useStableActions({
    // A dictated message can come when an edit has begun or ended since. It then waits in the field.
    submit: async ({ text }: { text: string }): Promise<boolean> =>
      edit.turnId === undefined && (await sendWithAttachments(text)),
    async submitEdit({ text }: { text: string }): Promise<boolean> {
      const sent = edit.turnId !== undefined && (await sendWithAttachments(text, edit.turnId))
      if (sent) edit.close()
      return sent
    },
    /** For a suggestion or an instruction about selected text; the draft stays. */
    ask(text: string): void {
      // What was pressed may go: a suggestion, or the toolbar over selected text.
      messageField()?.focus()
      void sendWithAttachments(text)
    },
    resume(): void {
      messageField()?.focus()
      if (lastMessage) void sender.resume(lastMessage.turnId)
    },
    stop: sender.stop,
    beginEdit: edit.begin,
    cancelEdit: edit.cancel,
    pickAttachments: attachments.pick,
    importDropped: attachments.importDropped,
    removeAttachment: (artifactId: string) => attachments.remove(artifactId),
    showRefusedFiles,
    dismissFailure(): void {
      sender.showFailure()
      returnToMessageField()
    },
    /** Puts a refused first message into the composer, if that is empty: the home screen no longer has it. */
    takeBack({ parts }: TaskHandoff): void {
      if (readDraft(draftKey).trim() || attachments.list.length > 0) return
      const message = composedFrom(parts)
      writeString(draftKey, message.text)
      attachments.replace(message.attachments)
    },
  })

  useFirstMessage(async handoff => {
    sender.showBubble(handoff)
    if (handoff.send && !(await sender.deliver(handoff))) actions.takeBack(handoff)
  })

  return {
    actions,
    draftKey,
    attachments: attachments.list,
    picking: attachments.picking,
    importing: attachments.importing,
    pending: sender.pending,
    error: sender.error,
    needsAccount: sender.needsAccount,
    editing: edit.turnId !== undefined,
  }
}

export type Chat = ReturnType<typeof useChat>
