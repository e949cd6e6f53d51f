import { PanelLeft } from 'lucide-react'
import { Button } from '../../foundation/kit/buttons/button.tsx'
import { cn } from '../../foundation/kit/cn.ts'
import { useSidebar } from '../../foundation/kit/sidebar/sidebar-provider.tsx'

/** It stays in its corner while the sidebar slides away under it. */
export function FloatingSidebarToggle() {
  const { open, state, toggleSidebar } = useSidebar()
  return (
    <Button
      variant="ghost"
      size="icon-sm"
      aria-label={open ? 'Hide sidebar' : 'Show sidebar'}
      data-state={state}
      className={cn(
        'window-no-drag fixed top-2 left-3 z-30',
        // In line with the icons below it, the sidebar's or the rail's.
        open ? '-ml-0.5' : 'ml-0.5',
        // Closed, its ::after widens the target.
        open
          ? 'text-muted-foreground'
          : 'bg-background shadow-sm after:absolute after:-inset-1 hover:bg-card',
      )}
      onClick={toggleSidebar}
    >
      <PanelLeft />
    </Button>
  )
}
