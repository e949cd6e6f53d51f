import { useSidebar } from '../../foundation/kit/sidebar/sidebar-provider.tsx'
import { hasBridge } from '../../foundation/link/index.ts'

/** Whether the page stands in for the window's title bar. */
export function useDesktopChrome(): boolean {
  return !useSidebar().isMobile && hasBridge()
}
