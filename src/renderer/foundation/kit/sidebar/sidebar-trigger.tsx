/*
 * A button that shows or hides the sidebar. Its label follows the same flag that `toggleSidebar`
 * will flip: the sheet's on a narrow window, otherwise the sidebar's own.
 */
import { PanelLeft } from 'lucide-react'
import { Button, type ButtonProps } from '../buttons/button.tsx'
import { IconTooltip } from '../popups/tooltip.tsx'
import { useSidebar } from './sidebar-provider.tsx'

/**
 * `onClick` is taken out of `props`, because the later spread would otherwise replace the handler
 * that toggles.
 */
export function SidebarTrigger({ onClick, ...props }: ButtonProps) {
  const { isMobile, open, openMobile, toggleSidebar } = useSidebar()
  const label = (isMobile ? openMobile : open) ? 'Hide sidebar' : 'Show sidebar'
  return (
    <IconTooltip label={label}>
      <Button
        variant="ghost"
        size="icon-sm"
        data-slot="sidebar-trigger"
        data-sidebar="trigger"
        onClick={event => {
          onClick?.(event)
          toggleSidebar()
        }}
        {...props}
      >
        <PanelLeft />
        <span className="sr-only">{label}</span>
      </Button>
    </IconTooltip>
  )
}
