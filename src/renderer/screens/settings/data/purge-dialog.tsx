/*
 * Asks for a typed word before it deletes everything. The parent owns whether the dialog is open,
 * while the typed text and the state of the deletion live here. Every request to close runs
 * through requestClose, which refuses once the deletion is under way. A failed deletion leaves the
 * dialog open with its error, and the typed word stays, so the person can press the button again.
 */
import { useMutation } from '@tanstack/react-query'
import { useId, useState } from 'react'
import { COPY } from '../../../foundation/copy/index.ts'
import { BusyButton } from '../../../foundation/kit/buttons/busy-button.tsx'
import { Button } from '../../../foundation/kit/buttons/button.tsx'
import { ErrorBanner } from '../../../foundation/kit/feedback/error-banner.tsx'
import { Input } from '../../../foundation/kit/fields/input.tsx'
import {
  Dialog,
  DialogClose,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../../foundation/kit/popups/dialog.tsx'
import { ScrollBox } from '../../../foundation/kit/sections/scroll-box.tsx'
import { mutatePath } from '../../../foundation/link/index.ts'
import { PurgeInventory } from './purge-inventory.tsx'

const TEXT = COPY.customize.sections.settings.data.purge

/** Says what deleting everything removes, and does it once the person has typed the word. */
export function PurgeDialog({
  open,
  hasAccount,
  onOpenChange,
}: {
  open: boolean
  /**
   * Adds the paragraph about the account to the list of what is removed.
   */
  hasAccount: boolean
  onOpenChange: (open: boolean) => void
}) {
  // One id serves twice: it ties the label to the field, and initialFocus finds the field by it
  // when the dialog opens.
  const fieldId = useId()
  const [typed, setTyped] = useState('')
  const purge = useMutation({ mutationFn: () => mutatePath('data.purgeAll') })
  // Success only means that the deletion has begun. It ends with the window, when the application starts anew.
  const deleting = purge.isPending || purge.isSuccess

  // The dialog's own argument is ignored, since the parent does the opening and what comes from
  // here is a wish to close.
  function requestClose(): void {
    if (deleting) return
    // The parent keeps this component mounted while it is closed. Without these two resets, the
    // next opening would show the old word, with the button already enabled, and the old error.
    setTyped('')
    purge.reset()
    onOpenChange(false)
  }

  // The typed text is trimmed and put in lower case before the comparison, so spaces and capitals
  // do not matter. The confirm word itself must therefore be in lower case without outer spaces,
  // or nothing typed could match it.
  return (
    <Dialog open={open} onOpenChange={requestClose}>
      <DialogContent
        initialFocus={() => document.getElementById(fieldId)}
        className="flex max-h-[calc(100dvh-4rem)] flex-col sm:max-w-lg"
      >
        <DialogHeader>
          <DialogTitle>{TEXT.dialogTitle}</DialogTitle>
          <DialogDescription>{TEXT.dialogBody}</DialogDescription>
        </DialogHeader>
        <ScrollBox className="-mx-5 flex flex-col gap-2 px-5 text-muted-foreground text-ui/4.5">
          <PurgeInventory />
          {hasAccount && <p>{TEXT.account}</p>}
          <p>{TEXT.keychain}</p>
        </ScrollBox>
        <div className="flex flex-col gap-1.5">
          <label htmlFor={fieldId} className="font-medium text-ui">
            {TEXT.confirmLabel}
          </label>
          <Input
            id={fieldId}
            autoComplete="off"
            spellCheck={false}
            disabled={deleting}
            value={typed}
            onChange={event => setTyped(event.target.value)}
          />
        </div>
        {purge.error && <ErrorBanner title={purge.error.message || TEXT.failed} />}
        <DialogFooter>
          <DialogClose disabled={deleting} render={<Button variant="outline" />}>
            {TEXT.cancel}
          </DialogClose>
          <BusyButton
            variant="destructive"
            disabled={typed.trim().toLowerCase() !== TEXT.confirmWord}
            busy={deleting}
            busyLabel={TEXT.working}
            onClick={() => purge.mutate()}
          >
            {TEXT.confirm}
          </BusyButton>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}
