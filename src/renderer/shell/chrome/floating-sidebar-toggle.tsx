import { PanelLeft } from 'lucide-react'
import { cn } from '../../foundation/kit/cn.ts'
import { Button } from '../../foundation/kit/controls/button.tsx'
import { useSidebar } from '../../foundation/kit/sidebar/sidebar-provider.tsx'
import { useTrafficLightInset } from './window-chrome.ts'

/** It stays beside the window's buttons while the sidebar slides away under it. */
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
        // Closed, it lies on the sheet, in line with the screen's header, and its ::after widens the target.
        open
          ? 'top-2 text-muted-foreground'
          : 'top-4 bg-background shadow-sm after:absolute after:-inset-1 hover:bg-card',
      )}
      style={{ left: inset }}
      onClick={toggleSidebar}
    >
      <PanelLeft />
    </Button>
  )
}
