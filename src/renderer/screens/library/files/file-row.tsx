/*
 * Draws one file of the library as a wide button that opens the file's task, with a menu of file
 * actions at its end. The button passes the chosen file along in the navigation state, while the
 * menu acts on the file through `useFileActions` and reports failures as toasts.
 */
import { Download, ExternalLink, FolderOpen } from 'lucide-react'
import { memo, type Ref } from 'react'
import { useNavigate } from 'react-router'
import type { GeneratedArtifactEntry } from '../../../../shared/files.ts'
import { ArtifactBadge } from '../../../conversation/activity/artifact-badge.tsx'
import { formatBytes, formatCompactAge } from '../../../foundation/format/index.ts'
import { toast } from '../../../foundation/kit/feedback/toaster.tsx'
import { DropdownMenuItem } from '../../../foundation/kit/popups/dropdown-menu.tsx'
import { taskPath } from '../../../shell/index.ts'
import { useFileActions } from '../../../workspace/preview/use-file-actions.ts'
import { RowMenu } from '../row-menu.tsx'

interface FileRowProps {
  entry: GeneratedArtifactEntry
  /**
   * Comes from the list instead of being read here, so that all rows count their age from the same
   * moment.
   */
  now: number
  /**
   * The list sets this on its last shown row only, to learn when more rows are needed.
   */
  ref?: Ref<HTMLDivElement>
}

/**
 * With `memo`, a row is drawn again only when its entry, the time or its ref changes, not whenever
 * the list renders.
 */
export const FileRow = memo(function FileRow({ entry, now, ref }: FileRowProps) {
  const { id, name, format, bytes, createdAt, conversationId, conversationTitle } = entry
  const navigate = useNavigate()
  // The menu stands beside the button, not inside it: buttons must not be nested, and a click on
  // the menu would otherwise open the task as well. `chosenAt` makes the state differ between two
  // clicks on the same file.
  return (
    <div
      ref={ref}
      className="flex items-center pr-3 transition-colors first:rounded-t-lg last:rounded-b-lg hover:bg-muted"
    >
      <button
        type="button"
        className="flex min-w-0 flex-1 items-center gap-3 rounded-lg py-3 pr-2 pl-4 text-left -outline-offset-3"
        onClick={() =>
          navigate(taskPath(conversationId), {
            state: { chosenFile: { artifactId: id, chosenAt: Date.now() } },
          })
        }
      >
        <span className="flex w-16 shrink-0">
          <ArtifactBadge format={format} />
        </span>
        <span className="min-w-0">
          <span className="block truncate font-medium">{name}</span>
          <span className="flex text-muted-foreground text-ui">
            <span className="truncate">{conversationTitle ?? 'Deleted task'}</span>
            <span className="whitespace-pre tabular-nums">{` · ${formatCompactAge(createdAt, now)} · ${formatBytes(bytes)}`}</span>
          </span>
        </span>
      </button>
      <FileMenu entry={entry} />
    </div>
  )
})

/**
 * Shows the error's own message, and the fallback only when that message is empty.
 */
const tell = (fallback: string) => (error: Error) => toast.error(error.message || fallback)
const tellNotSaved = (error: Error) => toast.error("Couldn't save the file.", { description: error.message })

function FileMenu({ entry: { id, name, conversationId } }: Pick<FileRowProps, 'entry'>) {
  // Each action has its own pending flag, so a running save disables only the save item.
  // `mutateAsync` rejects on failure, which is why every call below ends in a `catch`.
  const { open, reveal, save } = useFileActions({ conversationId, artifactId: id })
  return (
    <RowMenu name={name}>
      <DropdownMenuItem
        disabled={open.isPending}
        onClick={() => open.mutateAsync().catch(tell('The file could not be opened.'))}
      >
        <ExternalLink /> Open
      </DropdownMenuItem>
      <DropdownMenuItem
        disabled={reveal.isPending}
        onClick={() => reveal.mutateAsync().catch(tell('The file could not be shown.'))}
      >
        <FolderOpen /> Show in Finder
      </DropdownMenuItem>
      <DropdownMenuItem disabled={save.isPending} onClick={() => save.mutateAsync().catch(tellNotSaved)}>
        <Download /> {save.isPending ? 'Saving…' : 'Save a copy…'}
      </DropdownMenuItem>
    </RowMenu>
  )
}
