/*
 * Offers the actions for one task behind a button with three dots. Rename and Delete only open a
 * dialog that TaskDialogs holds further up; the others run at once through a single mutation,
 * whose pending state disables them together. Failures are reported by the actions themselves, as
 * toasts.
 */
import { useMutation } from '@tanstack/react-query'
import { Archive, Ellipsis, FileDown, Pencil, Repeat, RotateCcw, Trash2 } from 'lucide-react'
import { COPY } from '../../foundation/copy/index.ts'
import { Button } from '../../foundation/kit/buttons/button.tsx'
import { cn } from '../../foundation/kit/cn.ts'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '../../foundation/kit/popups/dropdown-menu.tsx'
import { exportTranscript, type MenuTask, saveToRunAgain, setArchived } from './task-actions.ts'
import { useOpenTaskDialog } from './task-dialogs.tsx'

interface TaskActionsMenuProps {
  task: MenuTask
  /** For the menu's button. */
  className?: string
  /**
   * Called after the menu has archived the task, not after a restore or a failed attempt.
   */
  onArchived?: () => void
}

export function TaskActionsMenu({ task, className, onArchived }: TaskActionsMenuProps) {
  // Throws if there is no TaskDialogs above this menu.
  const openDialog = useOpenTaskDialog()
  // The action is passed in as the mutation's variable, so one pending flag covers them all: while
  // a transcript is being exported, the task cannot be archived or deleted from this menu. Rename
  // stays available.
  const { mutate: run, isPending: busy } = useMutation({
    mutationFn: (action: () => Promise<unknown>) => action(),
  })

  async function toggleArchived(): Promise<void> {
    // `task` is the one from the render in which the item was clicked. It still tells archiving
    // from restoring after the await, even if the lists have been refreshed with the new state by
    // then.
    const done = await setArchived(task.id, !task.archived)
    if (done && !task.archived) onArchived?.()
  }

  return (
    <DropdownMenu>
      <DropdownMenuTrigger
        aria-label={`More options for ${task.title}`}
        render={<Button variant="ghost" size="icon-sm" className={cn('text-muted-foreground', className)} />}
      >
        <Ellipsis />
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" className="w-48">
        <DropdownMenuItem onClick={() => openDialog('rename', task)}>
          <Pencil /> Rename
        </DropdownMenuItem>
        <DropdownMenuItem disabled={busy} onClick={() => run(() => saveToRunAgain(task))}>
          <Repeat /> {COPY.receipt.saveToRunAgain}
        </DropdownMenuItem>
        <DropdownMenuItem disabled={busy} onClick={() => run(() => exportTranscript(task.id))}>
          <FileDown /> Export transcript…
        </DropdownMenuItem>
        <DropdownMenuItem disabled={busy} onClick={() => run(toggleArchived)}>
          {task.archived ? <RotateCcw /> : <Archive />} {task.archived ? 'Restore' : 'Archive'}
        </DropdownMenuItem>
        <DropdownMenuItem variant="destructive" disabled={busy} onClick={() => openDialog('delete', task)}>
          <Trash2 /> Delete
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
