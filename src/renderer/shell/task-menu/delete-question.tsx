/*
 * Asks before a task is deleted and warns if a schedule made from it will outlive it. Confirming
 * runs deleteTask, which calls back only after the deletion has succeeded; the callback closes the
 * dialog and leaves the task if it is open. If the deletion fails, deleteTask shows a toast and
 * the dialog stays for another try.
 */
import { useMutation, useQuery } from '@tanstack/react-query'
import { useNavigate } from 'react-router'
import { BusyButton } from '../../foundation/kit/buttons/busy-button.tsx'
import { Button } from '../../foundation/kit/buttons/button.tsx'
import {
  DialogClose,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../foundation/kit/popups/dialog.tsx'
import { procedureQuery } from '../../foundation/link/index.ts'
import { useOpenTaskId } from '../routing/navigation.ts'
import { deleteTask, type MenuTask } from './task-actions.ts'

export function DeleteQuestion({ task, onDeleted }: { task: MenuTask; onDeleted: () => void }) {
  const navigate = useNavigate()
  const isOpen = useOpenTaskId() === task.id
  const { data: savedTasks = [] } = useQuery(procedureQuery('savedTasks.list'))
  // A saved task whose nextRunAt is null has no run ahead and gives no warning. Until the list has
  // loaded it counts as empty, so the warning can appear a moment after the dialog.
  const isScheduled = savedTasks.some(
    saved => saved.sourceConversationId === task.id && saved.nextRunAt !== null,
  )
  const remove = useMutation({
    mutationFn: () =>
      deleteTask(task.id, async () => {
        onDeleted()
        // The await keeps deleteTask from clearing the cached record and drafts before the
        // navigation is done. Deleting a task that is not open leaves the current view alone.
        if (isOpen) await navigate('/', { flushSync: true })
      }),
  })

  return (
    <>
      <DialogHeader>
        <DialogTitle>Delete this task?</DialogTitle>
        <DialogDescription>
          “{task.title}” goes: the whole conversation, and every file it made or you attached to it. Files in
          a folder you chose stay where they are. This cannot be undone.
          {isScheduled &&
            ` Its schedule remains: it goes on running until you remove it in Library, under Workflows.`}
        </DialogDescription>
      </DialogHeader>
      <DialogFooter>
        <DialogClose render={<Button variant="outline" />}>Cancel</DialogClose>
        <BusyButton
          variant="destructive"
          onClick={() => remove.mutate()}
          busy={remove.isPending}
          busyLabel="Deleting…"
        >
          Delete
        </BusyButton>
      </DialogFooter>
    </>
  )
}
