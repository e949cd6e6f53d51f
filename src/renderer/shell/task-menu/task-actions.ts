import { errMessage } from '../../../shared/err-message.ts'
import { COPY } from '../../foundation/copy/index.ts'
import { toast } from '../../foundation/kit/feedback/toaster.tsx'
import { invalidateTaskLists, invalidateTasks, mutatePath, queryClient } from '../../foundation/link/index.ts'
import { removeKey, storageKeyFor } from '../../foundation/storage/index.ts'

// What the task menu does. These need no component: the undo of a toast runs when the task's row is long gone.

export interface MenuTask {
  id: string
  title: string
  archived: boolean
}

/** Runs an action and tells the person if it fails. Returns whether it worked. */
async function attempt(failure: string, action: () => Promise<void>): Promise<boolean> {
  try {
    await action()
    return true
  } catch (error) {
    toast.error(failure, { description: errMessage(error) })
    return false
  }
}

export const renameTask = (conversationId: string, title: string) =>
  attempt('The task could not be renamed.', async () => {
    await mutatePath('conversations.rename', { conversationId, title })
    await invalidateTasks(queryClient, conversationId)
  })

export const saveToRunAgain = ({ id, title }: MenuTask) =>
  attempt(COPY.receipt.saveFailed, async () => {
    await mutatePath('savedTasks.save', { conversationId: id, title })
    void queryClient.invalidateQueries({ queryKey: ['savedTasks.list'] })
    toast.success('Saved. Run it again from Library, under Workflows.')
  })

export const exportTranscript = (conversationId: string) =>
  attempt('The transcript could not be exported.', async () => {
    const { exported } = await mutatePath('conversations.exportMarkdown', { conversationId })
    if (exported) toast.success('Transcript saved.')
  })

export const setArchived = (conversationId: string, archived: boolean): Promise<boolean> =>
  attempt('The task could not be updated.', async () => {
    const { stopped } = await mutatePath('conversations.archive', { conversationId, archived })
    await invalidateTasks(queryClient, conversationId)
    if (!archived) return
    toast('Task archived', {
      description: stopped && 'Its work has stopped.',
      action: { label: 'Undo', onClick: () => setArchived(conversationId, false) },
    })
  })

/** `leave` takes the task off the screen. Whatever still shows it would fetch its record or save its draft again. */
export const deleteTask = (conversationId: string, leave: () => Promise<void>) =>
  attempt('The task could not be deleted.', async () => {
    await mutatePath('conversations.delete', { conversationId })
    await leave()
    queryClient.removeQueries({ queryKey: ['conversations.get', conversationId] })
    removeKey(storageKeyFor.composerDraftConversation(conversationId))
    removeKey(storageKeyFor.draftSetAside(conversationId))
    removeKey(storageKeyFor.conversationPaneMode(conversationId))
    await invalidateTaskLists(queryClient)
  })
