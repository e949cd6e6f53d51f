/*
 * Draws the composer's plus button and the menu behind it, which attaches files and switches web
 * search. Both the state and the handlers come from the caller, so a choice shows only once new
 * props arrive. While the file picker is open the trigger turns into a spinner and the attach item
 * is disabled, but the menu still opens for the web switch.
 */
import { Globe, Paperclip, Plus } from 'lucide-react'
import { Button } from '../../foundation/kit/buttons/button.tsx'
import { Spinner } from '../../foundation/kit/feedback/spinner.tsx'
import {
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '../../foundation/kit/popups/dropdown-menu.tsx'

export interface ComposerOptions {
  /** The file picker is open. */
  attachmentPending: boolean
  onAttach: () => void
  /**
   * Three states matter here: undefined leaves the web item out altogether, whereas false shows it
   * unchecked.
   */
  webEnabled?: boolean
  /** Without it the switch is read-only. */
  onWebEnabledChange?: (enabled: boolean) => void
}

export function ComposerOptionsMenu(props: ComposerOptions & { disabled: boolean }) {
  const { disabled, attachmentPending, onAttach, webEnabled, onWebEnabledChange } = props
  return (
    <DropdownMenu>
      <DropdownMenuTrigger
        disabled={disabled}
        render={<Button variant="ghost" size="icon" shape="pill" aria-label="Options" />}
      >
        {attachmentPending ? <Spinner /> : <Plus />}
      </DropdownMenuTrigger>
      <DropdownMenuContent side="top" className="w-56">
        <DropdownMenuItem disabled={attachmentPending} onClick={onAttach}>
          <Paperclip />
          Add files…
        </DropdownMenuItem>
        {webEnabled !== undefined && (
          <DropdownMenuCheckboxItem
            checked={webEnabled}
            disabled={!onWebEnabledChange}
            onCheckedChange={checked => onWebEnabledChange?.(checked)}
          >
            <Globe />
            <span>
              Search the web
              {!onWebEnabledChange && <span className="block text-xs">Set when the task starts</span>}
            </span>
          </DropdownMenuCheckboxItem>
        )}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
