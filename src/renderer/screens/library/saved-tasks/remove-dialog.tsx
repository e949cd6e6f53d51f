/*
 * Asks for confirmation before a saved task is removed. It keeps no state: the parent opens it
 * through `open` and closes it once the removal has succeeded, so the dialog stays up with a busy
 * button in the meantime.
 */
import type { SavedTaskSummary } from '../../../../shared/tasks/tasks.ts'
import { BusyButton } from '../../../foundation/kit/buttons/busy-button.tsx'
import { Button } from '../../../foundation/kit/buttons/button.tsx'
import {
  Dialog,
  DialogClose,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../../foundation/kit/popups/dialog.tsx'

interface RemoveDialogProps {
  task: SavedTaskSummary
  open: boolean
  pending: boolean
  /**
   * Cancel reaches the parent through this callback. The Remove button does not call it, so a
   * click on Remove leaves the dialog open.
   */
  onOpenChange: (open: boolean) => void
  onRemove: () => void
}

/**
 * The wording depends on `schedule` alone, so a paused daily task is still told that its schedule
 * stops.
 */
export function RemoveDialog({ task, open, pending, onOpenChange, onRemove }: RemoveDialogProps) {
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>Remove “{task.title}”?</DialogTitle>
          <DialogDescription>
            {task.schedule === 'manual'
              ? 'It disappears from Saved tasks. Work it already did is not touched.'
              : 'Its schedule stops and it disappears from Saved tasks. Work it already did is not touched.'}
          </DialogDescription>
        </DialogHeader>
        <DialogFooter>
          <DialogClose render={<Button variant="outline" />}>Cancel</DialogClose>
          <BusyButton variant="destructive" busy={pending} busyLabel="Removing…" onClick={onRemove}>
            Remove
          </BusyButton>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}
