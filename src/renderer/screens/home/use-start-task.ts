import { useMutation } from '@tanstack/react-query'
import { useRef, useState } from 'react'
import { useNavigate } from 'react-router'
import { useProviderKeyStatus } from '../../foundation/account/index.ts'
import { COPY } from '../../foundation/copy/index.ts'
import { invalidateTaskLists, mutatePath, procedureQuery, queryClient } from '../../foundation/link/index.ts'
import { taskPath } from '../../shell/index.ts'
import type { TaskHandoff } from '../../workspace/chat/task-handoff.ts'
import { isSendable } from '../../workspace/chat/use-send.ts'
import { type ComposedMessage, partsOf } from '../../workspace/composer/composed-message.ts'
import { useUnmounted } from '../../workspace/use-unmounted.ts'
import { taskTitleFromPrompt } from './task-title.ts'
import type { TaskChoices } from './use-task-choices.ts'

/** Creates the task and opens it. The conversation then sends the first message, so that it shows there at once. */
export function useStartTask(conversationId: string, choices: TaskChoices) {
  const navigate = useNavigate()
  const unmounted = useUnmounted()
  const { providerReady } = useProviderKeyStatus()
  const [needsAccount, setNeedsAccount] = useState(false)
  // Stays set after a success: the screen is shown a moment longer, while the conversation loads.
  const started = useRef(false)

  const creation = useMutation({
    async mutationFn(message: ComposedMessage) {
      const title = taskTitleFromPrompt(
        message.text,
        message.attachments[0]?.name ?? COPY.conversation.defaultTitle,
      )
      const task = await mutatePath('conversations.create', {
        id: conversationId,
        projectId: null,
        title,
        cwd: choices.folderPath,
        tier: choices.tier,
        webEnabled: choices.webEnabled,
        assistantProfile: choices.profileId,
        ...(choices.limitsEngaged && { mission: choices.limits }),
      })
      queryClient.setQueryData(
        procedureQuery('conversations.get', { conversationId: task.id }).queryKey,
        task,
      )
      invalidateTaskLists(queryClient)
      const clientMessageId = crypto.randomUUID()
      const parts = partsOf(message)
      // What was dictated can come after the person has gone on, and must not take them away from there.
      if (!unmounted.current) {
        const handoff: TaskHandoff = { clientMessageId, parts, title, send: true }
        await navigate(taskPath(task.id), { state: { handoff } })
        // The router keeps a location's state there. The address alone would not tell: the person can have opened the
        // task from the sidebar before the conversation's code had loaded, and that took the place of this navigation.
        if (history.state?.usr?.handoff?.clientMessageId === clientMessageId) return
      }
      // If the conversation has sent the message after all, this sends nothing: the id is the same.
      await mutatePath('threads.send', { conversationId, clientMessageId, parts: parts.filter(isSendable) })
    },
  })

  /** Returns whether the task was started. */
  async function start(message: ComposedMessage): Promise<boolean> {
    if (started.current || partsOf(message).length === 0) return false
    if (!providerReady) {
      setNeedsAccount(true)
      return false
    }
    started.current = true
    // The failure is shown from the mutation's state.
    await creation.mutateAsync(message).catch(() => {
      started.current = false
    })
    return started.current
  }

  return { start, pending: creation.isPending || creation.isSuccess, error: creation.error, needsAccount }
}
