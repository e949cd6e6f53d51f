/*
 * A button that asks the main process for a folder and hands the choice to its parent. The parent
 * owns the path and passes it back in, so the name changes only once it has accepted the folder.
 * However the dialog ends, focus goes back to the message field.
 */
import { useMutation } from '@tanstack/react-query'
import { Folder } from 'lucide-react'
import { COPY } from '../../foundation/copy/index.ts'
import { workspaceLabel } from '../../foundation/format/index.ts'
import { Button } from '../../foundation/kit/buttons/button.tsx'
import { IconTooltip } from '../../foundation/kit/popups/tooltip.tsx'
import { mutatePath } from '../../foundation/link/index.ts'
import { returnToMessageField } from '../../foundation/message-field.ts'

interface FolderButtonProps {
  path: string | null
  disabled: boolean
  onChosen: (folder: { path: string; name: string }) => void
  onError: (failure: unknown) => void
}

export function FolderButton({ path, disabled, onChosen, onError }: FolderButtonProps) {
  const dialog = useMutation({
    mutationFn: () => mutatePath('system.chooseWorkspace'),
    // An empty result calls nothing, so the present folder stays.
    onSuccess: folder => folder && onChosen(folder),
    onError: failure => onError(failure),
    // A blank in the request that is typed next would press this button again.
    onSettled: returnToMessageField,
  })
  // The button shows the short name and the tooltip the full path; without a path both fall back
  // to fixed words.
  const name = path ? workspaceLabel(path) : COPY.home.folder
  return (
    <IconTooltip label={path ?? COPY.home.chooseFolder}>
      <Button
        variant="ghost"
        size="sm"
        aria-label={COPY.home.chooseFolder}
        aria-description={name}
        disabled={disabled || dialog.isPending}
        className="max-w-40"
        onClick={() => dialog.mutate()}
      >
        <Folder />
        <span className="truncate">{dialog.isPending ? 'Opening…' : name}</span>
      </Button>
    </IconTooltip>
  )
}
