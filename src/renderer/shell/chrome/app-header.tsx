import type { ReactNode } from 'react'
import { cn } from '../../foundation/kit/cn.ts'
import { SidebarTrigger } from '../../foundation/kit/sidebar/sidebar-trigger.tsx'
import { useDesktopChrome } from './window-chrome.ts'

interface AppHeaderProps {
  /** Controls before the title. */
  leading?: ReactNode
  children?: ReactNode
  /** Controls at the end. */
  actions?: ReactNode
  className?: string
}

/** The top row of a screen. The window is dragged by it, so its controls go into `leading` and `actions`. */
export function AppHeader({ leading, children, actions, className }: AppHeaderProps) {
  const desktop = useDesktopChrome()
  return (
    <header
      className={cn(
        'flex h-11 shrink-0 items-center gap-2 overflow-hidden whitespace-nowrap bg-background px-2',
        desktop && 'window-drag',
        className,
      )}
    >
      {!desktop && <SidebarTrigger className="text-muted-foreground" />}
      {leading && <HeaderCluster>{leading}</HeaderCluster>}
      <div className="flex min-w-0 flex-1 items-center gap-2">{children}</div>
      {actions && <HeaderCluster className="gap-1">{actions}</HeaderCluster>}
    </header>
  )
}

/** Controls inside a drag region can be pressed only in such an island. */
function HeaderCluster({ className, children }: { className?: string; children: ReactNode }) {
  return <div className={cn('window-no-drag flex shrink-0 items-center gap-px', className)}>{children}</div>
}

/** Lets the window be dragged by the top of a screen that has no header. */
export function HeaderDragStrip() {
  return <div aria-hidden className="window-drag absolute inset-x-0 top-0 h-11" />
}
