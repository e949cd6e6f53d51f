import { createContext, type ReactNode, use, useCallback, useState } from 'react'
import { Dialog, DialogContent } from '../../foundation/kit/popups/dialog.tsx'
import { useCloseOnNavigation } from '../routing/navigation.ts'
import { DeleteQuestion } from './delete-question.tsx'
import { RenameForm } from './rename-form.tsx'
import type { MenuTask } from './task-actions.ts'

type Kind = 'rename' | 'delete'
type OpenDialog = (kind: Kind, task: MenuTask) => void

const TaskDialogsContext = createContext<OpenDialog | null>(null)

export function useOpenTaskDialog(): OpenDialog {
  const openDialog = use(TaskDialogsContext)
  if (!openDialog) throw new Error('A task menu must be used inside TaskDialogs.')
  return openDialog
}

/**
 * Holds the rename and delete dialogs for all task menus below it. A menu cannot hold its own: a running task's row
 * moves between the sidebar's groups, and would take an open dialog and the typed name with it.
 */
export function TaskDialogs({ children }: { children: ReactNode }) {
  // A closed dialog keeps its task, to have something to show while it fades.
  const [shown, setShown] = useState<{ kind: Kind; task: MenuTask; open: boolean } | null>(null)
  const openDialog = useCallback<OpenDialog>((kind, task) => setShown({ kind, task, open: true }), [])
  // A slow action closes only the dialog that began it.
  const close = () =>
    setShown(current => (current && current === shown ? { ...current, open: false } : current))
  useCloseOnNavigation(close)

  return (
    <TaskDialogsContext value={openDialog}>
      {children}
      <Dialog open={shown?.open ?? false} onOpenChange={close}>
        <DialogContent>
          {shown?.kind === 'rename' && <RenameForm key={shown.task.id} task={shown.task} onRenamed={close} />}
          {shown?.kind === 'delete' && (
            <DeleteQuestion key={shown.task.id} task={shown.task} onDeleted={close} />
          )}
        </DialogContent>
      </Dialog>
    </TaskDialogsContext>
  )
}
