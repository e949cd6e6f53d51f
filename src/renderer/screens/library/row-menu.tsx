import { Ellipsis } from 'lucide-react'
import type { ReactNode } from 'react'
import { BusyButton } from '../../foundation/kit/controls/busy-button.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuTrigger,
} from '../../foundation/kit/popups/dropdown-menu.tsx'

/** The "···" at the end of a row. */
export function RowMenu({ name, busy, children }: { name: string; busy?: boolean; children: ReactNode }) {
  return (
    <DropdownMenu>
      <DropdownMenuTrigger
        aria-label={`More options for ${name}`}
        render={<BusyButton variant="ghost" size="icon-sm" className="text-muted-foreground" busy={busy} />}
      >
        <Ellipsis />
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" className="w-52">
        {children}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
