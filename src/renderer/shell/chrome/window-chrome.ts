import { useSidebar } from '../../foundation/kit/sidebar/sidebar-provider.tsx'
import { hasBridge } from '../../foundation/link/index.ts'

/** Whether the page is laid out for a window without a title bar, which its top then moves. */
export function useDesktopChrome(): boolean {
  return !useSidebar().isMobile && hasBridge()
}
