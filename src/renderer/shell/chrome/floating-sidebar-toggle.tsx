import { PanelLeft } from 'lucide-react'
import { cn } from '../../foundation/kit/cn.ts'
import { Button } from '../../foundation/kit/controls/button.tsx'
import { useSidebar } from '../../foundation/kit/sidebar/sidebar-provider.tsx'
import { SIDEBAR_TOGGLE_SIZE, SIDEBAR_TOGGLE_TOP, useTrafficLightInset } from './window-chrome.ts'

/** It stays in its place while the sidebar slides away under it. */
export function FloatingSidebarToggle() {
  const { open, state, toggleSidebar } = useSidebar()
  const inset = useTrafficLightInset()
  // Closed, it is the way back and gets a larger target around the same centre.
  const margin = open ? 0 : 4
  const size = SIDEBAR_TOGGLE_SIZE + 2 * margin
  return (
    <Button
      variant="ghost"
      size="icon-sm"
      aria-label={open ? 'Hide sidebar' : 'Show sidebar'}
      data-state={state}
      className={cn(
        'window-no-drag fixed z-30',
        open ? 'text-muted-foreground' : 'rounded-md bg-background shadow-sm hover:bg-card',
      )}
      style={{ left: inset - margin, top: SIDEBAR_TOGGLE_TOP - margin, width: size, height: size }}
      onClick={toggleSidebar}
    >
      <PanelLeft />
    </Button>
  )
}
