import { useEffect, useState } from 'react'
import { useSidebar } from '../../foundation/kit/sidebar/sidebar-provider.tsx'
import { getBridge, hasBridge } from '../../foundation/link/index.ts'

/** The room at the window's top left for its three buttons, which only a Mac has there, and not in full screen. In pixels. */
const TRAFFIC_LIGHT_INSET_WINDOWED = 72
const TRAFFIC_LIGHT_INSET_FULLSCREEN = 12

/** The sidebar's toggle floats right beside that room. */
export const SIDEBAR_TOGGLE_SIZE = 28
export const SIDEBAR_TOGGLE_GUTTER = 8

/** Where a screen begins while the sidebar is closed: after the icon rail and the gutter. */
export const COLLAPSED_SCREEN_LEFT = 56

/** Whether the page stands in for the window's title bar. */
export function useDesktopChrome(): boolean {
  return !useSidebar().isMobile && hasBridge()
}

export function useTrafficLightInset(): number {
  const [fullScreen, setFullScreen] = useState(false)
  useEffect(() => {
    const app = getBridge()?.app
    void app?.isFullScreen().then(setFullScreen)
    return app?.onFullScreenChange(setFullScreen)
  }, [])
  const hasButtons = getBridge()?.platform.isMac && !fullScreen
  return hasButtons ? TRAFFIC_LIGHT_INSET_WINDOWED : TRAFFIC_LIGHT_INSET_FULLSCREEN
}
