/*
 * Shows a narrow column of icon buttons in place of the closed sidebar: search, new task and the
 * same destinations as the sidebar's footer. The sidebar's provider says whether it is closed, and
 * the actions come from the owner, as they do for the full sidebar. On a mobile layout the rail
 * does not appear at all.
 */
import { Search } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from '../../foundation/kit/buttons/button.tsx'
import { IconTooltip } from '../../foundation/kit/popups/tooltip.tsx'
import { useSidebar } from '../../foundation/kit/sidebar/sidebar-provider.tsx'
import { chordHint } from '../../foundation/shortcuts/index.ts'
import { DesktopTitleStrip } from '../chrome/desktop-title-strip.tsx'
import { useDestinations } from './destinations.ts'
import { NewTaskDot } from './new-task-dot.tsx'

/** What stays of the sidebar while it is closed. */
export function CollapsedIconRail({ onSearch, onNewTask }: { onSearch: () => void; onNewTask: () => void }) {
  const { open, isMobile } = useSidebar()
  const destinations = useDestinations()
  // Must come after both hooks, because React needs the same hooks to run at every render, whether
  // the rail shows or not.
  if (open || isMobile) return null
  return (
    <nav
      aria-label="Sidebar"
      data-slot="sidebar-icon-rail"
      className="flex w-12 shrink-0 flex-col items-center gap-1 bg-sidebar pl-2"
    >
      <DesktopTitleStrip />
      <RailButton label="Quick search" keys={chordHint('cmd+k')} onClick={onSearch}>
        <Search />
      </RailButton>
      <RailButton label="New task" keys={chordHint('cmd+n')} onClick={onNewTask}>
        <NewTaskDot />
      </RailButton>
      <hr className="my-1 w-5 border-t" />
      {destinations.map(({ label, Icon, active, go }) => (
        <RailButton key={label} label={label} active={active} onClick={go}>
          <Icon />
        </RailButton>
      ))}
    </nav>
  )
}

/**
 * Without `keys` the tooltip gets no shortcut, as with the destinations.
 */
interface RailButtonProps {
  label: string
  keys?: string
  active?: boolean
  onClick: () => void
  children: ReactNode
}

/**
 * The button holds only an icon, so the label is given twice: to the tooltip for the eye and to
 * `aria-label` for screen readers.
 */
function RailButton({ label, keys, active, onClick, children }: RailButtonProps) {
  return (
    <IconTooltip label={label} keys={keys} side="right">
      <Button
        variant="ghost"
        size="icon"
        aria-label={label}
        aria-current={active ? 'page' : undefined}
        className="text-muted-foreground aria-[current]:bg-accent aria-[current]:text-foreground"
        onClick={onClick}
      >
        {children}
      </Button>
    </IconTooltip>
  )
}
