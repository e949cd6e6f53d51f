import { PanelLeft } from 'lucide-react'
import { cn } from '../../foundation/kit/cn.ts'
import { Button } from '../../foundation/kit/controls/button.tsx'
import { useSidebar } from '../../foundation/kit/sidebar/sidebar-provider.tsx'
import { SIDEBAR_TOGGLE_TOP, useTrafficLightInset } from './window-chrome.ts'

/** It stays in its place while the sidebar slides away under it. */
export function FloatingSidebarToggle() {
  const { open, state, toggleSidebar } = useSidebar()
  const inset = useTrafficLightInset()
  return (
    <Button
      variant="ghost"
      size="icon-sm"
      aria-label={open ? 'Hide sidebar' : 'Show sidebar'}
      data-state={state}
      className={cn(
        'window-no-drag fixed z-30',
        // Closed, it is the way back: its ::after widens the target by 4 px on every side.
        open
          ? 'text-muted-foreground'
          : 'bg-background shadow-sm after:absolute after:-inset-1 hover:bg-card',
      )}
      style={{ left: inset, top: SIDEBAR_TOGGLE_TOP }}
      onClick={toggleSidebar}
    >
      <PanelLeft />
    </Button>
  )
}
