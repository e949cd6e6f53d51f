/**
 * A task's browser is a view that the shell lays over the page, where it would cover dialogs and toolbars.
 * Whatever must be seen in its place counts itself here while it is shown, and the browser pane hides the view
 * for as long as the count is above zero.
 */
import { type ReactNode, useEffect, useSyncExternalStore } from 'react'

let count = 0
const listeners = new Set<() => void>()

function changeCount(step: 1 | -1): void {
  count += step
  for (const listener of listeners) listener()
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

/** Holds one count while the component is mounted and `active`. */
export function useNativeOverlay(active: boolean): void {
  useEffect(() => {
    if (!active) return
    changeCount(1)
    return () => changeCount(-1)
  }, [active])
}

export const useNativeOverlayActive = (): boolean => useSyncExternalStore(subscribe, () => count > 0)

/** A "modal" surface hides the browser view; a "transient" one, such as a menu, leaves it shown. */
export function NativeSurface({ mode, children }: { mode: 'modal' | 'transient'; children: ReactNode }) {
  useNativeOverlay(mode === 'modal')
  return children
}
