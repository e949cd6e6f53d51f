/*
 * Gives a file its open button and its menu for copying, revealing and saving. Apart from copying,
 * the work is done by the FileActions passed in, so the pending and saved states are shared with
 * whoever else holds that object.
 */
import { Check, Copy, Download, Ellipsis, ExternalLink, FolderOpen } from 'lucide-react'
import { useCopy } from '../../foundation/clipboard.ts'
import { IconButton } from '../../foundation/kit/buttons/icon-button.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '../../foundation/kit/popups/dropdown-menu.tsx'
import type { FileActions } from './use-file-actions.ts'

/**
 * Disabled while a request is under way, so that a second click does not open the file twice.
 */
export function OpenButton({ name, actions: { open } }: { name: string; actions: FileActions }) {
  return (
    <IconButton label={`Open ${name}`} disabled={open.isPending} onClick={() => open.mutate()}>
      <ExternalLink />
    </IconButton>
  )
}

/**
 * Without text, missing or empty, there is no copy entry. That entry keeps the menu open on a
 * click, so that its change to 'Copied' can be seen.
 */
export function FileMenu({ name, text, actions }: { name: string; text?: string; actions: FileActions }) {
  const { reveal, save, saved } = actions
  const [copied, copy] = useCopy()
  const saveLabel = saved ? 'Saved' : 'Save a copy…'
  return (
    <DropdownMenu>
      <DropdownMenuTrigger
        render={<IconButton label={`More options for ${name}`} tooltip="More file options" />}
      >
        {saved ? <Check className="text-success" /> : <Ellipsis />}
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" className="w-48">
        {text && (
          <DropdownMenuItem closeOnClick={false} onClick={() => copy(text)}>
            {copied ? <Check /> : <Copy />}
            {copied ? 'Copied' : 'Copy as text'}
          </DropdownMenuItem>
        )}
        <DropdownMenuItem disabled={reveal.isPending} onClick={() => reveal.mutate()}>
          <FolderOpen />
          Show in Finder
        </DropdownMenuItem>
        <DropdownMenuItem disabled={save.isPending} onClick={() => save.mutate()}>
          <Download />
          {save.isPending ? 'Saving…' : saveLabel}
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
