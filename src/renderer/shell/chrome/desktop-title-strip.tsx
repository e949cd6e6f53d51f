import { useDesktopChrome } from './window-chrome.ts'

/** The top of the sidebar, with room for its toggle; it also moves the window. Without a window it is only a margin. */
export function DesktopTitleStrip() {
  return <div className={useDesktopChrome() ? 'window-drag h-9 w-full shrink-0' : 'h-2 shrink-0'} />
}
