import { PanelLeft } from 'lucide-react'
import { Button } from '../../foundation/kit/buttons/button.tsx'
import { cn } from '../../foundation/kit/cn.ts'
import { useSidebar } from '../../foundation/kit/sidebar/sidebar-provider.tsx'
import { COLLAPSED_SCREEN_LEFT, useTrafficLightInset } from './window-chrome.ts'

/** It stays beside the window's buttons while the sidebar slides away under it. */
export function FloatingSidebarToggle() {
  const { open, state, toggleSidebar } = useSidebar()
  const inset = useTrafficLightInset()
  // Without those buttons it stays over the icon rail. On the sheet it moves down, in line with the screen's header.
  const onSheet = !open && inset >= COLLAPSED_SCREEN_LEFT
  return (
    <Button
      variant="ghost"
      size="icon-sm"
      aria-label={open ? 'Hide sidebar' : 'Show sidebar'}
      data-state={state}
      className={cn(
        'window-no-drag fixed z-30',
        onSheet ? 'top-4' : 'top-2',
        // In line with the icons below it, the sidebar's or the rail's.
        inset < COLLAPSED_SCREEN_LEFT && (open ? '-ml-0.5' : 'ml-0.5'),
        // Closed, its ::after widens the target.
        open
          ? 'text-muted-foreground'
          : 'bg-background shadow-sm after:absolute after:-inset-1 hover:bg-card',
      )}
      style={{ left: inset }}
      onClick={toggleSidebar}
    >
      <PanelLeft />
    </Button>
  )
}
