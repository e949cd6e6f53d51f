import { useRef, useState } from 'react'
import { errMessage } from '../../../shared/err-message.ts'
import type { MessagePart } from '../../../shared/tasks/message-parts.ts'
import { TASK_STOPPED } from '../../conversation/message/message-content.ts'
import type { ThreadStream } from '../../conversation/stream/use-thread-stream.ts'
import { useProviderKeyStatus } from '../../foundation/account/index.ts'
import { COPY } from '../../foundation/copy/index.ts'
import { mutatePath } from '../../foundation/link/index.ts'

interface OutgoingMessage {
  clientMessageId: string
  parts: MessagePart[]
  /** The turn that is discarded for this message. */
  replaceFromTurnId?: string
}

/** The other kinds of part are made by the main process, which does not take them back. */
export const isSendable = (part: MessagePart) =>
  part.type === 'text' || part.type === 'artifact' || part.type === 'ref'

export interface ChatFailure {
  title: string
  reason: string
}

/** The calls that send to a task and stop it, and the one failure that the footer shows of them. */
export function useSend(conversationId: string, stream: ThreadStream, onBubble: () => void) {
  const { providerReady } = useProviderKeyStatus()
  const [pending, setPending] = useState(false)
  const [error, setError] = useState<ChatFailure>()
  const [needsAccount, setNeedsAccount] = useState(false)
  // `pending` changes only with the next render, too late to refuse a second press in the same moment.
  const inFlight = useRef(false)

  const showFailure = (failure?: unknown, title: string = COPY.conversation.sendErrorTitle) =>
    setError(failure === undefined ? undefined : { title, reason: errMessage(failure) })

  function showBubble({ clientMessageId, parts }: OutgoingMessage): void {
    stream.pushOptimistic(clientMessageId, parts)
    onBubble()
  }

  async function deliver({ clientMessageId, parts, replaceFromTurnId }: OutgoingMessage): Promise<boolean> {
    try {
      await mutatePath('threads.send', {
        conversationId,
        clientMessageId,
        parts: parts.filter(isSendable),
        replaceFromTurnId,
      })
      return true
    } catch (failure) {
      stream.markOptimisticFailed(clientMessageId, errMessage(failure))
      showFailure(failure)
      return false
    }
  }

  /** One at a time. Returns whether it was sent. */
  async function sendAlone(deliver: () => Promise<boolean>): Promise<boolean> {
    if (inFlight.current) return false
    if (!providerReady) {
      setNeedsAccount(true)
      return false
    }
    inFlight.current = true
    setPending(true)
    setError(undefined)
    const sent = await deliver()
    inFlight.current = false
    setPending(false)
    return sent
  }

  async function send(parts: MessagePart[], replaceFromTurnId?: string): Promise<boolean> {
    if (parts.length === 0) return false
    return sendAlone(() => {
      const message = { clientMessageId: crypto.randomUUID(), parts, replaceFromTurnId }
      if (!replaceFromTurnId) showBubble(message)
      return deliver(message)
    })
  }

  /** Has the latest turn's request go on. The daemon knows its words, and whether they have to be shown again. */
  const resume = (turnId: string) =>
    sendAlone(async () => {
      try {
        await mutatePath('threads.continue', { conversationId, clientMessageId: crypto.randomUUID(), turnId })
        onBubble()
        return true
      } catch (failure) {
        showFailure(failure)
        return false
      }
    })

  function stop(): void {
    setError(undefined)
    // Stopping empties the queue, so a message that waits there would look as if on its way for ever.
    const waiting = stream.snapshot.optimistic.filter(({ failed }) => !failed)
    mutatePath('threads.interrupt', { conversationId }).then(() => {
      for (const { clientMessageId } of waiting) stream.markOptimisticFailed(clientMessageId, TASK_STOPPED)
    }, showFailure)
  }

  return { pending, error, needsAccount, showFailure, showBubble, deliver, send, resume, stop }
}
