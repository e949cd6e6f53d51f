/*
 * Edits a task's title in a form, so that Enter and the Save button take the same path. The
 * trimmed text goes to renameTask, and the form reports back only if that worked. After a failure
 * it stays open with the typed name.
 */
import { useMutation } from '@tanstack/react-query'
import { useState } from 'react'
import { BusyButton } from '../../foundation/kit/buttons/busy-button.tsx'
import { Button } from '../../foundation/kit/buttons/button.tsx'
import { Input } from '../../foundation/kit/fields/input.tsx'
import {
  DialogClose,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../foundation/kit/popups/dialog.tsx'
import { type MenuTask, renameTask } from './task-actions.ts'

const MAX_TITLE_CHARS = 200

export function RenameForm({ task, onRenamed }: { task: MenuTask; onRenamed: () => void }) {
  // The title only seeds the field: a later change to the task does not overwrite what is being
  // typed. Another task needs a new key to start afresh.
  const [typed, setTyped] = useState(task.title)
  // Only the checked and saved value is trimmed. Trimming the field itself would swallow the space
  // typed between two words.
  const title = typed.trim()
  const rename = useMutation({
    async mutationFn() {
      // renameTask resolves to false on failure instead of throwing, so the result has to be
      // tested before closing.
      if (await renameTask(task.id, title)) onRenamed()
    },
  })
  // The input's maxLength limits typing but does not shorten a title that was longer from the
  // start, so the length is checked here too.
  const canSave = title !== '' && title.length <= MAX_TITLE_CHARS && !rename.isPending

  return (
    <form
      className="contents"
      onSubmit={event => {
        // Without this the browser would submit the form itself and reload the page.
        event.preventDefault()
        if (canSave) rename.mutate()
      }}
    >
      <DialogHeader>
        <DialogTitle>Rename task</DialogTitle>
        <DialogDescription>Use a short name that will still make sense in Search.</DialogDescription>
      </DialogHeader>
      <Input
        aria-label="Task name"
        maxLength={MAX_TITLE_CHARS}
        value={typed}
        onChange={event => setTyped(event.target.value)}
        onFocus={event => event.target.select()}
      />
      <DialogFooter>
        <DialogClose render={<Button variant="outline" />}>Cancel</DialogClose>
        <BusyButton type="submit" disabled={!canSave} busy={rename.isPending} busyLabel="Saving…">
          Save
        </BusyButton>
      </DialogFooter>
    </form>
  )
}
