import { Ellipsis } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from '../../foundation/kit/buttons/button.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuTrigger,
} from '../../foundation/kit/popups/dropdown-menu.tsx'
import { AfterFirstPaint } from '../../foundation/kit/sections/after-first-paint.tsx'

/** The "···" at the end of a row. A menu is slow to mount, so the first paint has only its icon. */
export function RowMenu({ name, children }: { name: string; children: ReactNode }) {
  return (
    <AfterFirstPaint placeholder={<Ellipsis className="m-1.5 size-4 text-muted-foreground" />}>
      <DropdownMenu>
        <DropdownMenuTrigger
          aria-label={`More options for ${name}`}
          render={<Button variant="ghost" size="icon-sm" className="text-muted-foreground" />}
        >
          <Ellipsis />
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end" className="w-52">
          {children}
        </DropdownMenuContent>
      </DropdownMenu>
    </AfterFirstPaint>
  )
}
